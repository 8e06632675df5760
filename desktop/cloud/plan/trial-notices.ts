import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { localDay } from '../../ground/local-day.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CloudTrial } from '../clouds/billing.ts'

const HOUR_MS = 3_600_000
/** A running trial's end is told from this long before it. */
const SOON_MS = 48 * HOUR_MS
/** A first payment may take so long before anybody hears of it. */
const PROCESSING_MS = HOUR_MS
/** The most notices that one day's list holds. */
const MOST = 50

export type TrialNotice = CloudTrial['state']

const dayForm = v.object({
  day: v.string(),
  shown: v.pipe(
    v.array(v.unknown()),
    v.transform((keys) => keys.filter((key) => typeof key === 'string' && /^[0-9a-f]{32}$/.test(key)).slice(-MOST)),
  ),
})
interface Day {
  readonly day: string
  readonly shown: readonly unknown[]
}

/** What the trial's popup has to say at this moment. */
export function trialNotice({ state, endsAt }: CloudTrial, now: number): TrialNotice | undefined {
  const early = { active: endsAt - now > SOON_MS, processing: now - endsAt < PROCESSING_MS }
  return state in early && early[state as keyof typeof early] ? undefined : state
}

/** Tells each notice of a trial once a day, whichever page shows it. */
export function createTrialNotices({ file, now = Date.now }: { file: JsonFile; now?: () => number }) {
  let today: Day | undefined

  function shownToday(): Day {
    const day = localDay(new Date(now()))
    if (today?.day !== day) today = { day, shown: readShown(day) }
    return today
  }

  function readShown(day: string): readonly unknown[] {
    try {
      const kept = cleaner(dayForm)(file.read())
      return kept?.day === day ? kept.shown : []
    } catch {
      return []
    }
  }

  /** The notice of this account's trial, and the key that tells it from all others without naming anybody. */
  function noticeOf(state: CloudAccountState | undefined) {
    const { account, trial } = state?.status === 'connected' ? state : {}
    const notice = trial && trialNotice(trial, now())
    if (!account || !notice) return undefined
    const about = `${account.id}\n${trial.endsAt}\n${notice}`
    return { notice, key: createHash('sha256').update(about).digest('hex').slice(0, 32) }
  }

  return {
    /** The notice that no page has shown today. */
    due(state: CloudAccountState | undefined): TrialNotice | undefined {
      const found = noticeOf(state)
      return found && !shownToday().shown.includes(found.key) ? found.notice : undefined
    },
    seen(state: CloudAccountState | undefined) {
      const found = noticeOf(state)
      if (!found) return
      const { day, shown } = shownToday()
      if (shown.includes(found.key)) return
      today = { day, shown: [...shown, found.key].slice(-MOST) }
      try {
        file.write(today)
      } catch {
        // It counts for this launch.
      }
    },
  }
}
export type TrialNotices = ReturnType<typeof createTrialNotices>
