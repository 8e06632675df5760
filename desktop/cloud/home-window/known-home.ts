import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CodeWaits } from './code-waits.ts'
import { type Home, homeOf, type Moved, orClean } from './home.ts'
import type { ReadyClock } from './ready-clock.ts'

export interface KnownHomeNeeds {
  readonly account: () => CloudAccountClient | undefined
  /** Where this computer's bots moved; nothing while they are here. */
  readonly moved: () => Promise<Moved | undefined>
  readonly readyClock: ReadyClock
  /** The person's home is another one than before. */
  readonly homeChanged: () => void
}

/** Where the person's home is, by what this computer and the account said last. */
export function createKnownHome({
  account,
  moved,
  readyClock,
  homeChanged,
  waits,
}: KnownHomeNeeds & { readonly waits: Pick<CodeWaits, 'clear'> }) {
  let home: Home = { kind: 'computer' }
  let steady: CloudAccountState | undefined
  let waitsFor: string | undefined

  /** Whoever signs in again is still at home meanwhile. */
  function state(): CloudAccountState | undefined {
    const now = account()?.state()
    if (now?.status !== 'connecting' || steady?.status !== 'reauth-required') steady = now
    return steady
  }

  return {
    state,
    now: () => home,
    /** My Cloud's, while the bots live there. */
    cloudOrigin: () => (home.kind === 'cloud' ? home.origin : undefined),
    async refresh(): Promise<Home> {
      const kept = await moved()
      const said = state()
      readyClock.seen(said)
      if (said?.account?.id !== waitsFor) waits.clear()
      waitsFor = said?.account?.id
      const before = JSON.stringify(home)
      home = orClean(homeOf(kept, said), said)
      if (JSON.stringify(home) !== before) homeChanged()
      return home
    },
  }
}
