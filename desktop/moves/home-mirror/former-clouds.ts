import { words } from './answers.ts'
import { bringLate } from './attachments.ts'
import { createEndedCloud } from './ended-cloud.ts'
import { sayLeft } from './last-words.ts'
import type { LeftThere } from './left-there.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'
import { pullChats } from './pull-chats.ts'

/** So often one is looked at again while its bots still answer somebody. */
const TRIES = 20
/** After a sign-in that failed: each costs one of the service's few codes, and nobody waits for it. */
const AGAIN_MS = 15 * 60_000

/**
 * Clouds that this computer shared the bots with, and that didn't hear that another one is My Cloud now: the app was
 * closed, or their account away. One that goes on hears it, and what one that has ended did comes here.
 */
export function createFormerClouds({
  needs,
  leftThere,
  meet,
  holder,
  note,
  heard,
}: {
  readonly needs: HomeMirrorNeeds
  readonly leftThere: LeftThere
  /** Answers whether this computer knows which one it is. */
  readonly meet: () => Promise<boolean>
  readonly holder: () => string | undefined
  readonly note: (line: string) => void
  /** One of them runs nothing of what is here any more. */
  readonly heard: () => Promise<unknown>
}) {
  const { state, local, clock } = needs
  const bringRest = createEndedCloud({ ...needs, note })
  const failed = new Map<string, number>()
  const tries = new Map<string, number>()
  const nextAt = new Map<string, number>()
  let leaving: Promise<void> | undefined

  const isMine = (origin: string) => state.accountOf(origin) === needs.inUse()?.account
  const isBeside = (origin: string) => needs.inUse()?.origin !== origin && needs.beside(origin) !== undefined

  const former = {
    /** Those that may run what is here: of accounts that aren't in use, and beside My Cloud. */
    unheard: () => state.unheard().filter((origin) => !isMine(origin) || isBeside(origin)),
    /** By the service's own word to its account, it runs nothing any more. Without an address: no Cloud of theirs does. */
    isGone(origin: string | undefined) {
      const { verified = false, ended = false, origin: now } = needs.inUse() ?? {}
      if (origin === undefined) return verified && (ended || !now)
      return verified && isMine(origin) && (now === origin ? ended : !isBeside(origin))
    },
    /** What was left to those that have let go, or have ended, goes on here. */
    async goOnWithout() {
      const { origin, formerOrigins = [] } = needs.cloud() ?? {}
      if (origin !== undefined) state.follow(formerOrigins, origin)
      for (const one of new Set([...state.unheard(), ...state.allLeft()])) {
        if (!state.isOn(one)) await leftThere.takeBack(one)
        else if (former.isGone(one)) await leftThere.leaveNothing(one)
      }
    },
    /** Those that go on beside My Cloud hear that this computer leaves them. */
    leave(): Promise<void> {
      leaving ??= leaveAll().finally(() => {
        leaving = undefined
      })
      return leaving
    },
    /** The service may still hold what has ended: My Cloud, or one that its owner took off their list. */
    async bringRest(cloud: MirroredCloud | undefined) {
      if (cloud?.ended) await bringRest(cloud)
      const others = state.allOn().filter((origin) => origin !== cloud?.origin && former.isGone(origin))
      for (const origin of others) await bringRest({ origin })
    },
  }
  return former

  async function leaveAll() {
    for (const origin of state.allOn()) {
      const open = isMine(origin) && isBeside(origin) && (await meet()) && needs.beside(origin)
      if (!open || clock.now() < (nextAt.get(origin) ?? 0)) continue
      try {
        nextAt.set(origin, clock.now() + AGAIN_MS)
        const session = await open()
        nextAt.delete(origin)
        // Nobody looks for what was said there from now on.
        const homeless = new Map<string, string>()
        const sides = { session, local, late: state.late(origin) }
        const { waiting } = await pullChats({ ...sides, pulled: state.pulled(origin), homeless, failed })
        const hasAttachments = await bringLate(sides)
        const tried = tries.get(origin) ?? 0
        if ((waiting > homeless.size || !hasAttachments) && tried < TRIES) {
          tries.set(origin, tried + 1)
          continue
        }
        if (!(await sayLeft({ ...needs, session, holder: holder(), soonOn: state.left(origin) }))) continue
        state.turnOff(origin)
        await session.close().catch(() => {})
        await leftThere.takeBack(origin)
        await heard()
      } catch (error) {
        note(`the Cloud that was My Cloud before has not heard yet that another one is (${words(error)})`)
      }
    }
  }
}
