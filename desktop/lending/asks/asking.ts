import { hostname } from 'node:os'
import { realClock } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { ScreenStatus } from '../computer-control/screen/screen-status.ts'
import type { LendingCore } from '../lending-core.ts'
import type { LendingNeeds } from '../needs.ts'
import { createAskPolls } from './ask-polls.ts'
import type { ComputerAsk } from './computer-ask.ts'
import { createOpenAsks, type TurnedOn } from './open-asks.ts'

const PLATFORMS: readonly string[] = ['darwin', 'win32', 'linux']
const NAME_MOST = 120
const NO_SCREEN: ScreenStatus = { ready: false, lent: false, reason: 'unsupported', fix: null }

/** Bots of the person's own Clouds can ask for this computer while they can't use it, and one tap turns on what they need. */
export function createAsking(
  { grants, gates, servers, request, lendsTerminal }: LendingCore,
  {
    clouds,
    resume,
    needs: { screen, askPerson, allowTerminal, clock = realClock, t, log },
  }: {
    clouds(): readonly RemoteEntry[]
    resume(): Promise<unknown>
    readonly needs: LendingNeeds
  },
) {
  const asks = createOpenAsks({
    askPerson: askPerson ?? (async () => undefined),
    turnOn,
    isPaused: grants.paused,
    answered: (place) => polls.wake(place),
    clock,
    log,
  })
  const polls = createAskPolls({
    request,
    takesAsks: servers.takesAsks,
    gateOf: gates.of,
    isAsleep: gates.asleep,
    clouds,
    report,
    asks,
    clock,
  })

  const screenNow = async () => (screen ? screen.status().catch(() => undefined) : NO_SCREEN)

  async function report(place: RemoteEntry) {
    const status = await screenNow()
    return {
      name: hostname().slice(0, NAME_MOST) || t('rail.thisComputer'),
      platform: PLATFORMS.includes(process.platform) ? process.platform : null,
      paused: grants.paused(),
      screen: { ready: status?.ready === true, reason: (!status?.ready && status?.reason) || null },
      terminal: lendsTerminal(place),
    }
  }

  /** Does what it takes that a Cloud's bots have what they need. */
  async function turnOn(place: RemoteEntry, { need }: ComputerAsk): Promise<TurnedOn> {
    if (grants.paused()) await resume()
    if (grants.paused()) return { ok: false, reason: 'paused' }
    if (need === 'screen') {
      const now = await screenNow()
      const then = now?.ready === false && screen ? await screen.start() : now
      if (then?.ready === false) return { ok: false, reason: then.reason ?? 'not-running' }
    }
    if (need === 'terminal' && !lendsTerminal(place) && !(await allowTerminal?.())) return { declined: true }
    return { ok: true }
  }

  return {
    follow: polls.follow,
    leave: polls.leave,
    /** This computer is different now. */
    changed: () => polls.wake(),
    close: polls.close,
  }
}
