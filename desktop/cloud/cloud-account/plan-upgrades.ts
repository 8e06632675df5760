import * as v from 'valibot'
import { cleaner, withoutMissing } from '../../ground/forms.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { moment, planTier, price, tier, whole } from '../clouds/forms.ts'
import type { AccountCore, Held } from './account-core.ts'
import { UPGRADE_SOURCES } from './checkout-sources.ts'
import { type Refusal, refusalOf, SIGN_IN_ENDED } from './refusals.ts'

/** The service's refusals that a page has words for. */
const REFUSALS = [
  'payment_failed',
  'not_subscribed',
  'already_on_plan',
  'plan_change_unavailable',
  'confirmation_required',
  'price_changed',
  'rate_limited',
] as const
/** A price that was shown counts no longer than this. */
const CONFIRMED_MS = 600_000

const upgradeForm = v.object({ plan: planTier, source: v.picklist(UPGRADE_SOURCES) })
type Upgrade = v.InferOutput<typeof upgradeForm>

const settledForm = v.object({
  cloudContractVersion: v.literal(1),
  status: v.picklist(['upgraded', 'pending']),
  tier: v.fallback(v.optional(tier), undefined),
})
const charge = whole(0, 10_000_000)
const previewForm = v.object({
  cloudContractVersion: v.literal(1),
  tier,
  from: v.fallback(v.optional(tier), undefined),
  /** Nothing is charged before the trial's end. */
  trial: v.boolean(),
  price,
  chargeNow: charge,
  tax: v.optional(charge, 0),
  currency: v.literal('USD'),
  nextBillingAt: v.fallback(v.optional(moment), undefined),
  confirmation: v.pipe(v.string(), v.regex(/^[\w-]{43}$/)),
  expiresAt: moment,
})
/** What a bigger plan costs, now and each month. */
type Preview = Omit<
  v.InferOutput<typeof previewForm>,
  'cloudContractVersion' | 'tier' | 'currency' | 'confirmation'
> & {
  readonly plan: string
}

type Failed = { readonly outcome: 'failed' }
type Refused = { readonly outcome: 'refused'; readonly code: (typeof REFUSALS)[number] }
type CloudUpgradePreviewResult =
  | { readonly outcome: 'preview'; readonly preview: Preview }
  /** A change went through before, or is under way. */
  | { readonly outcome: 'settled'; readonly status: 'upgraded' | 'pending'; readonly tier: string }
  /** The service changes plans on its own page alone. */
  | { readonly outcome: 'browser' }
  | Refused
  | Failed
type CloudUpgradeResult =
  | { readonly outcome: 'upgraded' | 'pending'; readonly tier: string }
  /** Nobody answered: the next sessions tell what became of it. */
  | { readonly outcome: 'unconfirmed' }
  | Refused
  | Failed

const FAILED: Failed = { outcome: 'failed' }
const worded = REFUSALS.map((code) => ({ code, means: { outcome: 'refused', code } as const }))
const signInEnded = { ...SIGN_IN_ENDED, means: FAILED, readAgain: true } as const
const previewRefusals: readonly (Refusal<Refused | Failed | { outcome: 'browser' }> & { readAgain?: true })[] = [
  signInEnded,
  ...worded,
  { status: [404, 405, 501], means: { outcome: 'browser' } },
  { status: 503, code: 'temporarily_unavailable', means: { outcome: 'browser' } },
]
const upgradeRefusals: readonly Refusal<CloudUpgradeResult>[] = [
  signInEnded,
  { status: 504, means: { outcome: 'unconfirmed' } },
  ...worded,
  { means: FAILED },
]

interface Needs {
  readonly refresh: () => Promise<CloudAccountState>
  readonly openBrowser: (url: string) => Promise<unknown>
}

/** Moving a paid plan up: first its price, then the change itself, which counts only for the price that was shown. */
export function createPlanUpgrades(core: AccountCore, { refresh, openBrowser }: Needs) {
  const { clock } = core
  /** What the service takes for a yes to a price, once. No page ever has it. */
  const confirmations = new Map<string, { readonly token: string; readonly expiresAt: number; readonly held: Held }>()

  function asked(plan: unknown, source: unknown): Upgrade {
    const upgrade = cleaner(upgradeForm)({ plan, source })
    if (!upgrade) throw new Error('Invalid Cloud upgrade.')
    return upgrade
  }

  return {
    async upgradePreview(...choice: [plan: unknown, source: unknown]): Promise<CloudUpgradePreviewResult> {
      const upgrade = asked(...choice)
      const held = core.connected()
      if (!held) return FAILED
      let answer: unknown
      try {
        answer = await core.post(held, 'upgrade/preview', upgrade, { timeoutMs: 60_000 })
      } catch (failure) {
        const refusal = refusalOf(failure, previewRefusals)
        if (refusal?.readAgain) await refresh()
        if (refusal?.means.outcome !== 'browser') return refusal?.means ?? FAILED
        if (!core.holds(held)) return FAILED
        await openBrowser(`${core.origin}/cloud`)
        return refusal.means
      }
      if (!core.holds(held)) return FAILED
      const settled = cleaner(settledForm)(answer)
      if (settled) {
        await refresh()
        return { outcome: 'settled', status: settled.status, tier: settled.tier ?? upgrade.plan }
      }
      const priced = cleaner(previewForm)(answer)
      if (priced?.tier !== upgrade.plan) return FAILED
      const { cloudContractVersion, currency, tier: plan, confirmation: token, ...preview } = priced
      const expiresAt = Math.min(preview.expiresAt + core.ahead(), clock.now() + CONFIRMED_MS)
      confirmations.set(plan, { token, expiresAt, held })
      return { outcome: 'preview', preview: withoutMissing({ plan, ...preview }) }
    },

    async upgrade(...choice: [plan: unknown, source: unknown]): Promise<CloudUpgradeResult> {
      const { plan, source } = asked(...choice)
      const confirmed = confirmations.get(plan)
      // Used up by the try, sent or not.
      confirmations.delete(plan)
      const held = core.connected()
      if (!held) return FAILED
      if (!confirmed || !core.holds(confirmed.held) || confirmed.expiresAt <= clock.now()) {
        return { outcome: 'refused', code: 'confirmation_required' }
      }
      const body = { plan, confirmation: confirmed.token, source }
      const outcome = await core.post(held, 'upgrade', body, { timeoutMs: 120_000 }).then(
        (answer): CloudUpgradeResult => {
          const settled = cleaner(settledForm)(answer)
          return settled ? { outcome: settled.status, tier: settled.tier ?? plan } : FAILED
        },
        (failure) => refusalOf(failure, upgradeRefusals)?.means ?? { outcome: 'unconfirmed' as const },
      )
      await refresh()
      return outcome
    },
  }
}
