import { sameCloud } from '../../../cloud/clouds/same-cloud.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../../cloud-send/check/manifest.ts'
import { noAnswerHere } from '../../cloud-send/source.ts'
import { automationsOn } from '../automations.ts'
import { manifestThere } from '../go-on-there.ts'
import type { OneHomeJournal } from '../journal.ts'
import type { Look, Move } from '../move.ts'
import { isAlone } from './questions.ts'
import { askThere } from './rest.ts'
import { forgetWritten, isMarked } from './written-here.ts'

const OFF_ROUTE = '/api/cloud-send/automations-off'

/**
 * The Cloud that had ended was paid for before it was deleted, and goes on as it was. What bots do by themselves here stops
 * there, or both would do it. What never came home from there stays there, and the next move adds what is here to it.
 */
export async function homeLives(move: Move, { said, cloud }: Look) {
  const { needs, journal, keep, log } = move
  const now = journal.read()
  const isOver = said?.ended && now !== null && sameCloud(now.cloud, said) && needs.ownCopy()
  if (isOver && hasMoreThere(move, now)) return bringRest(move, now)
  const hadEnded = now?.phase === 'home-again' || (now?.phase === 'back' && now.endedAt !== undefined && !now.lives)
  if (!hadEnded || !cloud?.ready || cloud.ended || !sameCloud(now.cloud, cloud) || !needs.ownCopy()) return
  if (now.phase === 'home-again') {
    await switchOffAsThere(move, now)
    // As for everybody who keeps them here, what only My Cloud has comes by another way home.
    const kept = keep.on() && { kept: true as const, sole: (await isAlone(move)) || undefined }
    // Before anything stops there: from then on, what is off there may run here.
    journal.change({ phase: 'back', retryAt: undefined, switchBack: undefined, ...kept })
  }
  // The service was wrong for a while. They live there as before, and nothing of it is to follow what is off here.
  if (now.gone && now.cloud.id === cloud.id && keep.auto()) keep.turn(false)
  // Whoever shares the bots with it takes turns with it.
  if (keep.on()) forgetWritten(move)
  else {
    const keys = await onHere(move)
    const { ok, own, status } = await askThere(move, 'POST', OFF_ROUTE, { v: 1, keys })
    if (!ok && !(own && status === 404)) throw new Error('My Cloud goes on, and did not stop what runs here')
  }
  log('one home: the Cloud that had ended goes on')
  journal.change({ lives: true })
}

/**
 * It was called deleted, or went on for a while, and what was done there before has never come here. Whoever shares the
 * bots with one that goes on is in step with it.
 */
function hasMoreThere(move: Move, { phase, gone, lost, lives }: OneHomeJournal): boolean {
  if (phase === 'home-again' || (lives && move.keep.on())) return false
  return (lives || lost || gone !== undefined) && isMarked(move)
}

/** It has ended after all. What is on here stays on. */
async function bringRest(move: Move, now: OneHomeJournal) {
  const { journal, keep, clock, log } = move
  if (!(await move.goOnHere(now))) return
  const switchBack = Object.fromEntries((await onHere(move)).map((key) => [key, true]))
  if (now.gone && keep.auto()) keep.turn(false)
  const none = { gone: undefined, lost: undefined, lives: undefined, told: undefined, retryAt: undefined }
  journal.change({ ...none, phase: 'home-again', endedAt: now.endedAt ?? clock.now(), switchBack })
  log('one home: My Cloud has ended after all, and what was done there comes here')
}

/**
 * Nothing of what was done there has come yet: the copy here still runs what the person may have switched off there. What
 * was off as it went was switched on here since.
 */
async function switchOffAsThere(move: Move, { switchBack }: OneHomeJournal) {
  const { local, send } = move.needs
  const there = automationsOn(await manifestThere(move))
  const went = send.switches()
  const keys = (await onHere(move)).filter((key) => went.get(key) && !there.get(key) && !switchBack?.[key])
  const { ok } = await local.call('POST', OFF_ROUTE, { v: 1, keys })
  if (!ok) throw new Error('what is off on My Cloud could not be switched off here')
}

async function onHere({ needs }: Move) {
  const here = await readManifest(await needs.local.json(MANIFEST_WITHOUT_FILES))
  if (!here) throw noAnswerHere()
  return [...automationsOn(here)].flatMap(([key, on]) => (on ? key : []))
}
