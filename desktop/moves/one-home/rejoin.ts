import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { isWithin } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import { sentence } from '../cloud-send/outcome.ts'
import type { OneHomeJournal } from './journal.ts'
import { gapsForLog, holdsAll } from './missing.ts'
import type { Move } from './move.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** After a proof that My Cloud lacks something, by how many there were in a row. */
const RETRY_MS = [MINUTE, 5 * MINUTE, 20 * MINUTE]
/** After every later one. */
const STUCK_MS = 8 * 60 * MINUTE
const A_DAY = 2
const KEYS_KEPT = 500

/**
 * What a computer hears that asks for what My Cloud made while it was away. "under way": it comes soon; "stuck": not
 * today, and nothing here is replaced; "known": it came before; "no": nothing comes to such a computer.
 */
type Rejoin = 'under way' | 'stuck' | 'known' | 'no'

/**
 * Brings a computer home again that runs all the person's bots, once My Cloud made something that it lacks. My Cloud's
 * backup takes the place of everything here, so it must be proven first that My Cloud has all of that.
 */
export function createRejoin(move: Move, { kick }: { readonly kick: () => unknown }) {
  const { needs, journal, keep, clock, log } = move
  let proving: Promise<void> | undefined

  /** Answers at once. A proof that it begins goes on by itself. */
  return function rejoin(given: readonly unknown[]): Rejoin {
    const now = journal.read()
    if (now?.phase === 'keeping' && now.rejoin) return 'under way'
    if (!isHomeAlone(now) || !isCounted(now)) return 'no'
    const keys = given.filter((key) => typeof key === 'string')
    if (keys.every((key) => now.rejoined?.includes(key))) return 'known'

    const today = lately(now)
    const { behind } = now
    if (today.length >= A_DAY) {
      if (!behind?.capped) {
        log(
          'one home: this computer came home again often enough today; what My Cloud made since comes here tomorrow, ' +
            'and the bots go on running here',
        )
        const retryAt = Math.min(...today) + DAY
        journal.change({ behind: { stuck: true, capped: true, retryAt }, told: undefined })
      }
      return 'stuck'
    }
    const answer = behind?.stuck && !behind.capped ? 'stuck' : 'under way'
    const waits = behind !== undefined && !behind.capped && isWaiting(behind)
    if (!proving && !waits) {
      proving = prove(keys)
        .catch((error) => log(`one home: ${reasonOf(error)}`))
        .finally(() => {
          proving = undefined
        })
    }
    return answer
  }

  function isHomeAlone(now: OneHomeJournal | null): now is OneHomeJournal {
    return (
      !move.closed && keep.on() && now?.phase === 'back' && now.kept === true && now.sole === true && !now.switchBack
    )
  }

  /** Another Cloud can be My Cloud by now, and the bots needn't wait here for what that one made. */
  function isCounted({ cloud: there }: OneHomeJournal): boolean {
    const cloud = needs.cloud()
    if (!cloud?.verified || !cloud.ready || cloud.ended || !cloud.origin) return false
    return cloud.account === there.account && sameCloud(there, cloud)
  }

  function lately({ rejoins = [] }: OneHomeJournal) {
    return rejoins.filter((at) => isWithin(DAY, at, clock.now()))
  }

  /** A wait that is longer than it was to be comes from a wrong clock. The bots here may rest until it is over. */
  function isWaiting({ tries = 1, retryAt = 0 }: NonNullable<OneHomeJournal['behind']>) {
    const left = retryAt - clock.now()
    return left > 0 && left <= (RETRY_MS[tries - 1] ?? STUCK_MS)
  }

  async function prove(keys: readonly string[]) {
    const { tries = 0 } = journal.read()?.behind ?? {}
    const lacks = await lacksThere()
    const now = journal.read()
    if (move.closed || now?.phase !== 'back' || !now.kept || !keep.on()) return
    if (lacks === undefined) {
      log(
        'one home: My Cloud holds everything this computer holds; this computer comes home again with what My Cloud made',
      )
      journal.change({
        phase: 'keeping',
        keptFrom: 'back',
        keptAt: clock.now(),
        rejoin: true,
        rejoining: [...keys],
        rejoined: [...new Set([...(now.rejoined ?? []), ...keys])].slice(-KEYS_KEPT),
        rejoins: [...lately(now), clock.now()],
        behind: undefined,
        told: undefined,
        retryAt: undefined,
        tries: undefined,
        restoreId: undefined,
      })
      // The bots answer there until then.
      needs.openHome()
      void kick()
      return
    }
    const wait = RETRY_MS[tries]
    const then = wait
      ? 'It sends what it can and checks again.'
      : 'The bots go on running here, and nothing here is replaced.'
    log(`one home: this computer does not come home again yet: ${lacks}. ${then}`)
    const becameStuck = !wait && !now.behind?.stuck
    journal.change({
      behind: { tries: tries + 1, retryAt: clock.now() + (wait ?? STUCK_MS), ...(!wait && { stuck: true }) },
      ...(becameStuck && { told: undefined }),
    })
  }

  /** Sends all that may go, and answers what My Cloud lacks even so; nothing when it has everything. */
  async function lacksThere(): Promise<string | undefined> {
    try {
      await needs.send.mirror({ records: true, memory: true, files: true, settings: true, everything: true })
      const report = await needs.send.check({ stopped: () => move.closed, secrets: false })
      if (holdsAll(report)) return undefined
      return `My Cloud lacks ${gapsForLog(report)} of what it holds`
    } catch (error) {
      return sentence(reasonOf(error)) ?? String(error)
    }
  }
}

/** What was to come did not come after all, and is asked for again. */
export function notJoined({ rejoined = [], rejoining }: OneHomeJournal): Partial<OneHomeJournal> {
  if (!rejoining) return {}
  return { rejoined: rejoined.filter((key) => !rejoining.includes(key)), rejoining: undefined }
}
