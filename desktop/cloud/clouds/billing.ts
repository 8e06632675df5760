import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { firstOfEach, listOf, moment, onlyTrue, planTier, price, quantity, tier, whole } from './forms.ts'

/** What the account pays for. All of it is only shown: what the person may use, the entitlement alone says. */

const cents = whole(0, 10_000_000)
const momentOrNull = v.fallback(v.nullable(moment), null)

const purchaseForm = v.pipe(
  v.object({ state: v.picklist(['confirming', 'held']), plan: lenient(tier), paidAt: lenient(moment) }),
  v.transform(({ state, plan, paidAt }) => withoutMissing({ state, tier: plan, paidAt })),
)
/** A payment that has arrived and isn't linked to the account yet, so that nobody pays twice. */
export type CloudPurchase = v.InferOutput<typeof purchaseForm>
export const parseCloudPurchase = cleaner(purchaseForm)

const trialForm = v.pipe(
  v.object({
    /** It runs; ends without renewing; waits for its first payment; still waits; is over. */
    state: v.picklist(['active', 'ending', 'processing', 'late', 'ended']),
    tier: lenient(tier),
    endsAt: moment,
    /** The first charge. */
    amount: v.fallback(v.nullable(cents), null),
    chargeAt: momentOrNull,
    /** Until when the Cloud runs without a payment. */
    holdUntil: momentOrNull,
    deleteAt: momentOrNull,
    /** What keeps the Cloud: nothing that the person need do, the billing portal, or a new subscription. */
    keep: v.picklist(['none', 'portal', 'checkout']),
    personalAmount: lenient(price),
    switchTo: lenient(v.object({ tier: planTier, amount: price })),
  }),
  v.transform(withoutMissing),
)
export type CloudTrial = v.InferOutput<typeof trialForm>
export const parseCloudTrial = cleaner(trialForm)

const dollars = quantity(10_000)
const creditForm = v.pipe(
  v.object({
    grantedUsd: v.pipe(dollars, v.gtValue(0)),
    remainingUsd: dollars,
    state: v.picklist(['active', 'used_up']),
  }),
  v.check(({ grantedUsd, remainingUsd }) => remainingUsd <= grantedUsd),
)
/** The trial's credit for AI, which the service alone counts. */
export type CloudCredit = v.InferOutput<typeof creditForm>
export const parseCloudCredit = cleaner(creditForm)

const MOST = 10 ** 12
const meterForm = v.pipe(
  v.object({
    kind: v.picklist(['computerHours', 'voice', 'decisions', 'x', 'research', 'storage']),
    used: quantity(MOST),
    max: v.pipe(quantity(MOST), v.gtValue(0)),
    usedUp: lenient(onlyTrue),
  }),
  v.transform(withoutMissing),
)
const upgradeForm = v.object({ tier: planTier, amount: price })
const usageForm = v.pipe(
  v.object({
    tier,
    resetsAt: moment,
    trialEndsAt: lenient(moment),
    meters: listOf(meterForm, 20),
    upgrades: v.fallback(listOf(upgradeForm, 10), []),
  }),
  v.transform((usage) =>
    withoutMissing({
      ...usage,
      meters: firstOfEach(usage.meters, ({ kind }) => kind),
      upgrades: usage.upgrades.filter((upgrade) => upgrade.tier !== usage.tier),
    }),
  ),
)
/** The plan's allowances, this month's use of them, and the bigger plans that the app may move to by itself. */
export type CloudUsage = v.InferOutput<typeof usageForm>
export const parseCloudUsage = cleaner(usageForm)

const count = whole(0, 1_000_000)
const size = whole(0, 10_000_000)
const roomForm = v.pipe(
  v.object({
    id: v.pipe(v.string(), v.regex(/^[A-Za-z0-9-]{1,64}$/)),
    cause: v.variant('kind', [
      v.object({ kind: v.literal('memory'), waits: count, waitMinutes: count, stopped: count }),
      v.object({ kind: v.literal('disk'), usedGb: quantity(MOST), capGb: whole(1, 100_000) }),
    ]),
    /** The next plan up, which would mend it. */
    plan: lenient(
      v.object({ tier: planTier, amount: price, memoryMb: size, fromMemoryMb: size, diskGb: size, fromDiskGb: size }),
    ),
    /** On the top plan there is only advice. */
    tip: lenient(onlyTrue),
  }),
  v.check(({ plan, tip }) => plan !== undefined || tip === true),
  v.transform(({ plan, tip, ...room }) => withoutMissing({ ...room, plan, tip: plan ? undefined : tip })),
)
/** The Cloud was short on memory or disk over the last day. */
export type CloudRoom = v.InferOutput<typeof roomForm>
export const parseCloudRoom = cleaner(roomForm)
