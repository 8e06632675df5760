import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { stepAfter } from '../../ground/backoff.ts'
import { reasonOf } from '../../ground/steps.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { gapsForLog, holdsAll } from './missing.ts'
import type { Look, Move, WaysHome } from './move.ts'
import type { OneHomeCloud } from './needs.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** After a look that could not be made, by how many there were in a row; the last repeats. */
const RETRY_MS = [5 * MINUTE, 15 * MINUTE, HOUR, 6 * HOUR]
/** What stands in the way changes slowly. */
const BLOCKED_MS = 6 * HOUR

/** Why the bots stay on My Cloud for now, and how long until that is looked at again. */
interface Stays {
  readonly reason: string
  readonly wait?: number
}

/**
 * Bots that an older app moved come home by themselves, once: if nobody ever turned the switch that keeps them here, and
 * nothing can be lost by it. All that it does is turn that switch.
 */
export function createHomeByThemselves(): Pick<WaysHome, 'byThemselves' | 'nextLook'> {
  let nextAt = Number.NEGATIVE_INFINITY
  let failures = 0
  let said = ''
  let now = () => 0

  return {
    nextLook: () => (Number.isFinite(nextAt) ? nextAt - now() : undefined),

    async byThemselves(move, { cloud }) {
      const { needs, journal, keep, log, publish } = move
      now = move.clock.now
      if (!needs.auto?.() || !mayCome(move) || now() < nextAt || !isCounted(move, cloud)) return
      const stays = await lookAtBoth(move, cloud).catch((error): Stays => {
        failures += 1
        const reason = `it could not be checked: ${sentence(reasonOf(error)) ?? String(error)}`
        return { reason, wait: stepAfter(failures, RETRY_MS) }
      })
      if (stays) {
        const { reason, wait } = stays
        if (reason !== said) log(`one home: this computer's bots stay on My Cloud for now (${reason})`)
        said = reason
        if (wait !== undefined) nextAt = now() + wait
        return
      }
      // The person may have decided meanwhile.
      if (move.closed || keep.chosen() || journal.read()?.phase !== 'done') return
      keep.turn(true, { auto: true })
      failures = 0
      log("one home: this computer's bots come home by themselves: they run here while this app is open")
      publish()
    },
  }
}

function mayCome({ journal, keep }: Move): boolean {
  const { phase, stays, paused } = journal.read() ?? {}
  return phase === 'done' && !stays && !paused && !keep.chosen()
}

/** The service's word of now, on the very Cloud that the bots moved to. */
function isCounted({ journal }: Move, cloud: Look['cloud']): cloud is OneHomeCloud & { readonly origin: string } {
  const there = journal.read()?.cloud
  if (!cloud?.verified || !cloud.ready || !cloud.moves || cloud.ended || !cloud.origin || !there) return false
  return cloud.account === there.account && sameCloud(there, cloud)
}

async function lookAtBoth(move: Move, cloud: OneHomeCloud): Promise<Stays | undefined> {
  const { needs, journal } = move
  if (journal.read()?.left?.length) {
    return { reason: 'some things never reached My Cloud and are only on this computer' }
  }
  const marker = await needs.local.marker()
  const isThisMove =
    marker.frozen &&
    marker.place === undefined &&
    marker.cloud !== undefined &&
    sameCloud({ origin: marker.cloud }, cloud)
  if (!isThisMove) {
    return { reason: "this computer's copy is not the one the move to this Cloud froze", wait: BLOCKED_MS }
  }
  if (!(await needs.me())) return { reason: 'this computer does not know which one it is yet', wait: 5 * MINUTE }

  const session = await needs.session()
  const { own, status } = await session.call('GET', '/api/home-lease').finally(() => session.close().catch(() => {}))
  // Nothing could stop it running the bots while they run here.
  if (own && status === 404) return { reason: 'My Cloud keeps no lease yet; it updates by itself', wait: HOUR }

  const report = await needs.send.check({ stopped: () => move.closed })
  if (holdsAll(report)) return undefined
  return { reason: `this computer's copy holds what My Cloud lacks: ${gapsForLog(report)}`, wait: BLOCKED_MS }
}
