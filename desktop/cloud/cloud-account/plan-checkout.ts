import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { STAGING_CLOUD_ORIGIN } from '../../ground/hosted-service.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { tier } from '../clouds/forms.ts'
import { type CloudOffer, withoutTrial } from '../clouds/offer.ts'
import type { AccountCore, Held } from './account-core.ts'
import type { BoughtPlan } from './bought-plan.ts'
import { type CheckoutNeeds, checkoutDestination, createCheckoutPage } from './checkout-page.ts'
import { CHECKOUT_SOURCES } from './checkout-sources.ts'
import { createJoinedCalls } from './joined-calls.ts'
import { createPublicPlans } from './public-plans.ts'
import { NOT_THERE, type Refusal, refusalOf, SIGN_IN_ENDED } from './refusals.ts'

/** A plan, and where in the app the person chose it. */
const wantedForm = v.object({ plan: tier, source: v.picklist(CHECKOUT_SOURCES) })
export type WantedPlan = v.InferOutput<typeof wantedForm>

interface CloudCheckoutResult {
  /** A conflict means that the account has changed, and may pay for a plan already. */
  readonly outcome: 'opened' | 'signing-in' | 'conflict' | 'rate-limited' | 'failed'
  readonly state: CloudAccountState
}

/** "on the web" stands for a service that sells on its own page. */
const refusals: readonly (Refusal<CloudCheckoutResult['outcome'] | 'on the web'> & { readonly readAgain?: true })[] = [
  { status: 409, means: 'conflict', readAgain: true },
  { status: 429, means: 'rate-limited' },
  { ...SIGN_IN_ENDED, means: 'failed', readAgain: true },
  { ...NOT_THERE, means: 'on the web' },
]

interface Needs extends CheckoutNeeds {
  /** Signs in through the browser, on the way to this plan. */
  readonly signIn: (wanted: WantedPlan) => Promise<CloudAccountState>
}

/** Buying the plan that brings the first Cloud. The person pays in their browser, and only a session makes it theirs. */
export function createPlanCheckout(core: AccountCore, { refresh, openBrowser, signIn }: Needs) {
  const { buying } = core
  const page = createCheckoutPage<BoughtPlan>(core, { refresh, openBrowser, purchase: buying })
  const publicPlans = createPublicPlans(core)
  /** Each checkout has a page of its own, and two could both be paid. */
  const once = createJoinedCalls<CloudCheckoutResult>()
  const answer = (outcome: CloudCheckoutResult['outcome']): CloudCheckoutResult => ({ outcome, state: core.state() })

  async function checkout(plan: unknown, source: unknown): Promise<CloudCheckoutResult> {
    const wanted = cleaner(wantedForm)({ plan, source })
    if (!wanted) throw new Error('Invalid Cloud checkout.')
    if (!core.held() && core.state().status === 'signed-out') {
      return { outcome: 'signing-in', state: await signIn(wanted) }
    }
    const held = core.connected()
    if (!held) throw new Error('Sign in to Zelk Cloud before choosing a plan.')
    return once(`${held.grant.device.id} ${wanted.plan}`, () => open(wanted, held))
  }

  async function open(wanted: WantedPlan, held: Held): Promise<CloudCheckoutResult> {
    const url = await checkoutPage(wanted, held)
    if (typeof url !== 'string') return answer(url.outcome)
    return answer(core.holds(held) && (await page.open(wanted, url, held)) ? 'opened' : 'failed')
  }

  /** Where the person pays, or why they can't. */
  async function checkoutPage(wanted: WantedPlan, held: Held): Promise<string | Pick<CloudCheckoutResult, 'outcome'>> {
    try {
      const { cloudContractVersion, url } = Object(await core.post(held, 'checkout', wanted))
      const staging = core.origin === STAGING_CLOUD_ORIGIN
      const destination = cloudContractVersion === 1 ? checkoutDestination(url, { staging }) : undefined
      return destination ?? { outcome: 'failed' }
    } catch (failure) {
      const refusal = refusalOf(failure, refusals)
      if (refusal?.readAgain) await refresh()
      if (refusal?.means !== 'on the web') return { outcome: refusal?.means ?? 'failed' }
      const { plan, source } = wanted
      return `${core.origin}/cloud?${new URLSearchParams({ checkout: 'start', plan, src: source })}`
    }
  }

  return {
    /** What the person may buy now; nothing while that can't be read. */
    async offer(): Promise<CloudOffer | undefined> {
      const { status, offer } = core.state()
      if (status !== 'connected') return publicPlans()
      // Whether a new customer's trial is theirs, only their own session can say.
      return offer ?? withoutTrial(await publicPlans())
    },
    checkout,
    /** Opens the kept page. Only without one is the service asked, for the plan that was chosen then. */
    async reopenCheckout(plan?: unknown, source?: unknown): Promise<CloudCheckoutResult> {
      const kept = buying.current()
      if (!kept?.url) return checkout(kept?.bought.plan ?? plan, kept?.bought.source ?? source)
      return answer((await page.reopen()) ? 'opened' : 'failed')
    },
    /** The page's address, for the person's clipboard alone. */
    checkoutLink: buying.link,
    checkoutPending: () => buying.watched() !== undefined,
    /** The bought Cloud is open, or announced. */
    checkoutDone: page.done,
    /** The person wants to hear when another Cloud can be added. */
    async interest(kind: 'another_cloud') {
      if (kind !== 'another_cloud') throw new Error('Invalid Cloud interest.')
      const held = core.connected()
      if (!held) throw new Error('Sign in to Zelk Cloud first.')
      const { ok } = Object(await core.post(held, 'interest', { kind }))
      if (ok !== true) throw new Error('Invalid Cloud response.')
    },
    /** Reads the session after a sign-in that was on the way to a plan, and goes on to its checkout. */
    async goOn(): Promise<CloudAccountState> {
      const intent = buying.current()
      const state = await refresh()
      if (!intent || buying.current() !== intent || state.status !== 'connected') return state
      const { entitlement, purchase, machine, offer } = state
      if (entitlement?.plan !== 'free' || purchase || machine) {
        buying.forget()
        return core.publish()
      }
      // The service's page leads on to the checkout by itself. One that makes no offers doesn't.
      if (offer) return state
      const { plan, source } = intent.bought
      const opened = await checkout(plan, source).catch(() => undefined)
      return opened?.state ?? core.state()
    },
  }
}
