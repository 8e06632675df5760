import { type Clock, wait } from '../../ground/clock.ts'
import type { HomeView } from './home-view.ts'
import type { ReadyClock } from './ready-clock.ts'
import type { PlaceToOpen } from './window-plan.ts'

const RESOLVE_MS = 5_000
/** So long a brand-new Cloud's name may be unknown before the Cloud counts as not answering. */
const NAME_WAIT_MS = 600_000

export interface NameWaitNeeds {
  readonly readyClock: ReadyClock
  readonly hosts: { resolves(host: string): Promise<boolean>; forget(): Promise<unknown> }
  readonly clock: Clock
  readonly log: (line: string) => void
}

/** A brand-new Cloud isn't called unreachable while its name is on its way to this computer. */
export function createNameWait({ readyClock, hosts, clock, log }: NameWaitNeeds) {
  let waiting: { readonly since: number; tries: number } | undefined

  const isKnown = (host: string) =>
    Promise.race([hosts.resolves(host).catch(() => false), wait(clock, RESOLVE_MS).then(() => false)])

  return {
    /** What the screen says meanwhile; nothing for a place whose name is known, or should be. */
    async missing({ kind, origin }: PlaceToOpen, isMissing?: boolean): Promise<HomeView | undefined> {
      if (kind !== 'cloud' || !(waiting || readyClock.fresh(origin))) return undefined
      const known = isMissing === undefined ? await isKnown(new URL(origin).hostname) : !isMissing
      waiting ??= known ? undefined : { since: clock.now(), tries: 0 }
      if (known || !waiting || clock.now() - waiting.since >= NAME_WAIT_MS) return undefined
      log(`home: My Cloud's name isn't found yet; trying again (${waiting.tries + 1})`)
      return { screen: 'setup', step: 'checking' }
    },
    /** Before each look, so that none goes by an answer from before. */
    async lookAnew() {
      if (waiting) await hosts.forget().catch(() => {})
    },
    /** How often it was tried before; nothing while no name is waited for. */
    nextTry: () => (waiting ? waiting.tries++ : undefined),
    end() {
      waiting = undefined
    },
  }
}
