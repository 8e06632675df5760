import type { MovedTo } from '../../cloud/cloud-account/move-reports.ts'
import { isWithin } from '../../ground/clock.ts'

const ASK_AGAIN_MS = 600_000
type Gone = Extract<MovedTo, 'deleted' | 'ended'>

/** Whether a Cloud that bots moved to is gone, by the service's word. One that is gone stays so. */
export type GoneCheck = ReturnType<typeof createGoneCheck>
export function createGoneCheck({
  ask,
  account,
  now = Date.now,
}: {
  readonly ask: (origin: string) => Promise<MovedTo | undefined>
  /** Nothing while nobody is signed in. */
  readonly account: () => string | undefined
  readonly now?: () => number
}) {
  const asked = new Map<string, { readonly at: number; readonly gone: Gone | null }>()

  return async (origin: string): Promise<Gone | null> => {
    const mine = account()
    if (!mine) return null
    const which = `${mine} ${origin}`
    const last = asked.get(which)
    if (last?.gone) return last.gone
    if (last && isWithin(ASK_AGAIN_MS, last.at, now())) return null
    // Whoever comes while this is asked doesn't ask again.
    asked.set(which, { at: now(), gone: null })
    const word = await ask(origin).catch(() => undefined)
    const gone = word === 'deleted' || word === 'ended' ? word : null
    asked.set(which, { at: now(), gone })
    return gone
  }
}
