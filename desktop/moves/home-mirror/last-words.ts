import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { wait } from '../../ground/clock.ts'
import { LEASE_ROUTE } from './lease.ts'
import type { HomeMirrorNeeds } from './needs.ts'

const AGAIN_MS = 15_000

/**
 * This computer has left a Cloud that couldn't be reached: its account left, or has another one now. Both would run the
 * bots from now on, so that Cloud hears it as soon as it answers, over the session that is left there, and then that ends.
 */
export async function sayLastWords({
  session,
  send,
  holder,
  isOver,
  soonOn,
  said,
  clock,
  log,
}: Pick<HomeMirrorNeeds, 'send' | 'clock' | 'log'> & {
  readonly session: OwnerSession
  readonly holder: string | undefined
  /** The account is back, or the app closes. */
  readonly isOver: () => boolean
  /** Automations that go on here as soon as it has heard. */
  readonly soonOn: () => readonly string[]
  readonly said: () => void
}) {
  for (await wait(clock, AGAIN_MS); !isOver(); await wait(clock, AGAIN_MS)) {
    try {
      if (!(await sayLeft({ session, send, holder, soonOn: soonOn() }))) continue
      said()
      log('home mirror: My Cloud has heard that this computer left it')
      break
    } catch {
      // It still can't be reached.
    }
  }
  await session.close().catch(() => {})
}

/** What is on here, or soon will be, stops there, and that Cloud no longer counts on this computer. Answers whether it heard. */
export async function sayLeft({
  session,
  send,
  holder,
  soonOn,
}: Pick<HomeMirrorNeeds, 'send'> & {
  readonly session: OwnerSession
  readonly holder: string | undefined
  readonly soonOn: readonly string[]
}): Promise<boolean> {
  await send.mirrorLeave(soonOn, session)
  const words = { v: 1, holder, release: true, forget: true, routines: {} }
  const { ok, own, status } = await session.call('POST', LEASE_ROUTE, words)
  // An older My Cloud keeps no lease.
  return ok || (own && status === 404)
}
