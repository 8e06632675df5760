import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { firstOfEach, listOf, moment, onlyTrue, price, tier, whole } from './forms.ts'

/** Older services still list it, and whoever has it keeps it; nobody buys it here. */
const NOT_SOLD = 'personal'

const count = whole(0, 1_000_000_000)
const days = (most: number) => lenient(whole(1, most))
const label = v.pipe(
  v.string(),
  v.maxLength(40),
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused here
  v.check((value) => !/[\u0000-\u001f\u007f<>]/.test(value)),
  v.trim(),
  v.minLength(1),
)

const allowancesForm = v.pipe(
  v.object({
    cpus: count,
    cpuKind: lenient(v.picklist(['shared', 'performance'])),
    memoryMb: count,
    diskGb: count,
    maxDiskGb: count,
    computers: count,
    computerHours: count,
    voiceCharacters: count,
    sleeps: lenient(onlyTrue),
    swapMb: lenient(whole(1, 1_000_000_000)),
    snapshotDays: days(365),
    /** A team plan's most people, its owner included. */
    seats: lenient(whole(1, 1_000)),
    claudeCreditUsdPerMonth: lenient(v.pipe(v.number(), v.gtValue(0), v.maxValue(1_000))),
    claudeCreditFirstMonthOnly: lenient(onlyTrue),
  }),
  v.transform((includes) =>
    withoutMissing({
      ...includes,
      maxDiskGb: Math.max(includes.diskGb, includes.maxDiskGb),
      claudeCreditFirstMonthOnly: includes.claudeCreditUsdPerMonth && includes.claudeCreditFirstMonthOnly,
    }),
  ),
)

const planForm = v.pipe(
  v.object({
    tier,
    label: lenient(label),
    price: v.object({ currency: v.literal('USD'), interval: v.literal('month'), amount: price }),
    allowances: lenient(allowancesForm),
    trialDays: days(30),
  }),
  v.transform(({ price: { amount }, ...plan }) => withoutMissing({ ...plan, amount })),
)
type CloudOfferPlan = v.InferOutput<typeof planForm>

/** What somebody may buy now. */
export interface CloudOffer {
  readonly plans: readonly CloudOfferPlan[]
  /** The plan that is picked beforehand. */
  readonly recommended: string
  /** The credit for AI that a new trial starts with. */
  readonly creditUsd?: number | undefined
  /** How many days before a trial's end its reminder goes out. */
  readonly reminderDays?: number | undefined
  readonly refundDays?: number | undefined
  /** A checkout of this account's that is still open. */
  readonly checkout?: { readonly plan: string; readonly openUntil: number } | undefined
  /** Nothing is sold: accounts come with their Cloud. */
  readonly signInOnly?: true
}

export const SIGN_IN_ONLY_OFFER: CloudOffer = { plans: [], recommended: '', signInOnly: true }

const extras = {
  creditUsd: lenient(v.pipe(v.number(), v.gtValue(0), v.maxValue(100))),
  reminderDays: days(30),
}
const accountOffer = v.object({
  plans: v.optional(v.unknown()),
  recommended: v.optional(v.unknown()),
  trialDays: days(30),
  ...extras,
  refundDays: days(90),
  checkout: lenient(v.object({ plan: v.string(), openUntil: moment })),
})
const publicOffer = v.object({
  plans: v.optional(v.unknown()),
  trial: v.fallback(v.object({ days: days(30), ...extras }), {}),
  refundDays: days(90),
})

/** The account's own offer, from its session. */
export function parseCloudOffer(input: unknown): CloudOffer | undefined {
  const sent = cleaner(accountOffer)(input)
  const offer = sent && offerOf(sent.plans, sent.trialDays, sent)
  const checkout = offer?.plans.some((plan) => plan.tier === sent?.checkout?.plan) ? sent?.checkout : undefined
  return offer && withoutMissing({ ...offer, checkout })
}

/** What anybody may buy, from the service's public configuration. */
export function parsePublicOffer(config: unknown): CloudOffer | undefined {
  const sent = cleaner(publicOffer)(config)
  if (!sent) return undefined
  const { days: trialDays, creditUsd, reminderDays } = sent.trial
  return offerOf(sent.plans, trialDays, { creditUsd, reminderDays, refundDays: sent.refundDays })
}

/** For an account that is no new customer. */
export const withoutTrial = (offer: CloudOffer | undefined): CloudOffer | undefined =>
  offer &&
  withoutMissing({
    ...offer,
    plans: offer.plans.map((plan) => withoutMissing({ ...plan, trialDays: undefined })),
    creditUsd: undefined,
    reminderDays: undefined,
    checkout: undefined,
  })

function offerOf(
  sent: unknown,
  allDays: number | undefined,
  more: { recommended?: unknown } & Pick<CloudOffer, 'creditUsd' | 'reminderDays' | 'refundDays'>,
): CloudOffer | undefined {
  const sold = v.parse(v.fallback(listOf(planForm, 10), []), sent).filter((plan) => plan.tier !== NOT_SOLD)
  const unlike = firstOfEach(sold, (plan) => plan.tier)
  const own = unlike.some((plan) => plan.trialDays !== undefined)
  const plans = own || allDays === undefined ? unlike : unlike.map((plan) => ({ ...plan, trialDays: allDays }))
  const named = (name: unknown) => plans.find((plan) => plan.tier === name)
  const recommended = (named(more.recommended) ?? named('pro') ?? plans[0])?.tier
  if (recommended === undefined) return undefined
  const hasTrial = own || allDays !== undefined
  return withoutMissing({
    plans,
    recommended,
    creditUsd: hasTrial ? more.creditUsd : undefined,
    reminderDays: hasTrial ? more.reminderDays : undefined,
    refundDays: more.refundDays,
  })
}
