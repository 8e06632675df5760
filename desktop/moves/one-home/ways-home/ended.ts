import { isForAnother } from '../../../cloud/cloud-account/opening.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { Look, Move } from '../move.ts'
import { leaveWhoWentOn } from '../went-on.ts'
import { busyHereFor } from './questions.ts'
import { resume } from './rest.ts'
import { notYetOnThere } from './what-comes-back.ts'
import { forgetWritten, keepWritten, markOn, markWritten } from './written-here.ts'

const MINUTE = 60_000

/** What only a way home needs: another way of coming home ends it. */
export const NO_WAY_HOME = {
  retryAt: undefined,
  switchBack: undefined,
  stopThere: undefined,
  webhooks: undefined,
  keptFrom: undefined,
  keptAt: undefined,
  offThere: undefined,
  leaving: undefined,
  thawed: undefined,
  updating: undefined,
}

/** Nothing comes from there any more: what is here stays as it is. */
export const LOST = { phase: 'back', lost: true, retryAt: undefined, switchBack: undefined } as const

/** The Cloud that the bots live on ended, or this computer still waits for what was done there. */
export async function homeEnded(move: Move, { cloud }: Look) {
  const { needs, log, later } = move
  const named = cloud?.homecoming
  if (!named) return homeAgain(move)
  const here = await needs.installation().catch(() => null)
  if (here === null) {
    log('one home: coming home waits until this computer knows which one it is')
    return later(MINUTE)
  }
  return named.installationId === here ? homeAgain(move) : homeElsewhere(move, named.name)
}

/**
 * The bots go on here at once, as they were before they moved. What they did there follows. Once their Cloud is gone from the
 * person's list, nothing of it runs by itself.
 */
export async function homeAgain(move: Move, gone?: 'ended') {
  if (move.journal.read()?.phase !== 'home-again' && !(await openAsItWas(move, gone))) return
  await bringBack(move)
}

async function openAsItWas(move: Move, gone?: 'ended'): Promise<boolean> {
  const { needs, journal, clock, log, later } = move
  try {
    // Before anybody can write here. Where another workspace runs, this computer's own comes back first.
    if (needs.ownCopy()) await markWritten(move)
    if (!gone) await needs.local.unfreeze({ moved: true })
    else if (!(await openWithoutAutomations(move))) return false
    await leaveWhoWentOn(move)
    await markWritten(move)
    await markOn(move)
  } catch (error) {
    log(`one home: could not come home yet (${reasonOf(error)})`)
    later(MINUTE)
    return false
  }
  await resume(move)
  const home = { phase: 'home-again', endedAt: clock.now(), told: undefined, gone } as const
  const { phone } = journal.change({ ...NO_WAY_HOME, ...home, switchBack: await notYetOnThere(move) })
  if (phone) await needs.phone?.start().catch(() => {})
  needs.openLocal()
  return true
}

async function bringBack(move: Move) {
  const { needs, journal, log } = move
  const { again } = needs
  if (!again) return void journal.change(LOST)
  try {
    const staged = await again.stage()
    const busyFor = 'switches' in staged ? await busyHereFor(move) : 0
    if (busyFor > 0) return waitFor(busyFor)
    const brought = 'switches' in staged ? await again.bring((there) => keepWritten(move, there)) : staged
    if ('later' in brought) return waitFor(brought.later)
    if ('deleted' in brought) {
      journal.change(LOST)
      return forgetWritten(move)
    }
    const { restored: restoreId, switches } = brought
    const { gone, switchBack: more } = journal.read() ?? {}
    const switchBack = gone ? {} : { ...Object.fromEntries(switches), ...more }
    journal.change({ phase: 'back', restoreId, switchBack, retryAt: undefined })
  } catch (error) {
    // Of one that isn't My Cloud any more, the service doesn't name that computer before.
    if (journal.read()?.gone && isForAnother(error)) return void journal.change(LOST)
    log(`one home: bringing My Cloud's things back waits (${reasonOf(error)})`)
    return waitFor(5 * MINUTE)
  }
  move.restarting = true
  needs.restart()

  function waitFor(ms: number) {
    journal.change({ retryAt: move.clock.now() + ms })
    move.later(ms)
  }
}

/** The bots go on at another computer of the person's. What is here is only to look at. */
async function homeElsewhere(move: Move, name: string) {
  const { needs, journal, clock } = move
  if (!(await openWithoutAutomations(move))) return
  await resume(move)
  const { forgot, frozenAt, doneAt, endedAt = clock.now() } = journal.read() ?? {}
  const since = forgot ? undefined : (frozenAt ?? doneAt)
  const elsewhere = { name, ...(since !== undefined && { since }) }
  journal.change({ ...NO_WAY_HOME, phase: 'back', endedAt, told: undefined, elsewhere })
  forgetWritten(move)
  needs.openLocal()
}

/** Somebody may have built the same anew elsewhere: nothing runs here that the person hasn't switched on. */
export async function openWithoutAutomations(move: Move): Promise<boolean> {
  const { needs, log, later } = move
  try {
    // On a full disk the journal can't say that it is open, and the person may have made new ones since.
    if (await needs.local.frozen()) await needs.local.unfreeze({ automations: 'off' })
    await leaveWhoWentOn(move)
    return true
  } catch (error) {
    log(`one home: could not open this computer's copy yet (${reasonOf(error)})`)
    later(MINUTE)
    return false
  }
}
