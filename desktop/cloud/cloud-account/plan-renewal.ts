import * as v from 'valibot'
import { cleaner, withoutMissing } from '../../ground/forms.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { type CloudRenewal, parseCloudRenewal } from '../clouds/cloud-list.ts'
import type { AccountCore, Held } from './account-core.ts'
import { type Refusal, refusalOf, SIGN_IN_ENDED } from './refusals.ts'

const ANSWERS = ['feature', 'price', 'setup', 'broken', 'later', 'other'] as const
const SURVEY_WAIT_MS = 8_000
const RENEWAL_WAIT_MS = 60_000

const words = v.pipe(v.fallback(v.string(), ''), v.trim(), v.maxLength(2_000))
const surveyForm = v.pipe(
  v.object({ answer: v.nullish(v.picklist(ANSWERS)), expected: words, improve: words }),
  v.check(({ answer, expected, improve }) => Boolean(answer || expected || improve)),
  v.transform(({ answer, expected, improve }) =>
    withoutMissing({
      answer: answer ?? 'other',
      expected: expected || undefined,
      improve: improve || undefined,
    }),
  ),
)
/** Why somebody cancels, if they say. A survey that isn't right is dropped whole, never cut. */
export const cancelSurvey = cleaner(surveyForm)

type CloudRenewalResult =
  | {
      readonly outcome: 'cancelled'
      /** When the plan ends; null when the service didn't say. */
      readonly renewal: CloudRenewal | null
      /** The service kept what the person said. */
      readonly surveyed: boolean
      readonly state: CloudAccountState
    }
  | { readonly outcome: 'kept'; readonly state: CloudAccountState }
  | NotChanged
type NotChanged =
  | { readonly outcome: 'failed'; readonly state: CloudAccountState }
  /** The service does it on its own page alone. */
  | { readonly outcome: 'browser' }

interface Renewing {
  readonly held: Held
  readonly cloud: string
}
interface Changed {
  readonly answer?: unknown
  readonly state: CloudAccountState
}

type RenewalRefusal = Refusal<'failed' | 'browser' | 'unclear'> & { readonly readAgain?: true }
const UNCLEAR: RenewalRefusal = { status: 504, means: 'unclear', readAgain: true }
const refusals: readonly RenewalRefusal[] = [
  { ...SIGN_IN_ENDED, means: 'failed', readAgain: true },
  { status: 404, code: 'not_found', means: 'failed', readAgain: true },
  { status: [404, 405, 501], means: 'browser' },
  { status: 409, means: 'failed', readAgain: true },
  UNCLEAR,
  { means: 'failed' },
]

interface Needs {
  readonly refresh: () => Promise<CloudAccountState>
  readonly openBrowser: (url: string) => Promise<unknown>
}

/** Ending the plan, or keeping it after all. Which Cloud's that is, the session alone says. */
export function createPlanRenewal(core: AccountCore, { refresh, openBrowser }: Needs) {
  const nothingChanged = () => ({ outcome: 'failed' as const, state: core.state() })

  /** The sign-in and the Cloud whose plan it may end. */
  function renewing(): Renewing | undefined {
    const held = core.connected()
    const cloud = core.reading().renewingCloud
    return held && cloud ? { held, cloud } : undefined
  }

  /** Without an outcome, it is done. */
  async function change({ held, cloud }: Renewing, to: 'cancel' | 'keep'): Promise<Changed | NotChanged> {
    try {
      const answer = await core.post(held, `clouds/${cloud}/${to}`, {}, { timeoutMs: RENEWAL_WAIT_MS })
      return { answer, state: await refresh() }
    } catch (failure) {
      const refusal = refusalOf(failure, refusals) ?? UNCLEAR
      if (refusal.means === 'browser' && core.holds(held)) {
        await openBrowser(`${core.origin}/cloud/personal/billing`)
        return { outcome: 'browser' }
      }
      if (refusal.readAgain) await refresh()
      const state = core.state()
      // Nobody answered, and it may have gone through all the same: then the session shows it. An old one proves nothing.
      const isFresh = core.reading().failures === 0
      const done = refusal === UNCLEAR && isFresh && state.renewal?.cancelled === (to === 'cancel')
      return done ? { state } : nothingChanged()
    }
  }

  return {
    /** Turns the plan's renewal off. What the person says of it goes first, and never stands in the way. */
    async cancelPlan(input?: unknown): Promise<CloudRenewalResult> {
      const now = renewing()
      if (!now) return nothingChanged()
      const { held, cloud } = now
      const survey = cancelSurvey(input)
      const surveyed =
        survey !== undefined &&
        (await core.post(held, 'feedback', { cloudId: cloud, ...survey }, { timeoutMs: SURVEY_WAIT_MS }).then(
          () => true,
          () => false,
        ))
      if (!core.holds(held)) return nothingChanged()
      const changed = await change(now, 'cancel')
      if ('outcome' in changed) return changed
      const { answer, state } = changed
      const said = Object(answer).cloudContractVersion === 1 ? parseCloudRenewal([Object(answer).cloud]) : undefined
      const renewal = answer === undefined ? state.renewal : said?.cloudId === cloud ? said.renewal : undefined
      return { outcome: 'cancelled', renewal: renewal ?? null, surveyed, state }
    },
    /** Turns it back on. */
    async keepPlan(): Promise<CloudRenewalResult> {
      const now = renewing()
      const changed = now ? await change(now, 'keep') : nothingChanged()
      return 'outcome' in changed ? changed : { outcome: 'kept', state: changed.state }
    },
  }
}
