import * as v from 'valibot'
import { cleaner, withoutMissing } from '../../ground/forms.ts'
import { STAGING_CLOUD_ORIGIN } from '../../ground/hosted-service.ts'
import { CLOUD_SWATCHES } from '../../ground/saved-places/swatches.ts'
import { ADD_BLOCKS, type AddedCloud, type CloudAccountState, type CloudAddBlock } from '../clouds/account-state.ts'
import { cloudName, ORGANIZATION_BLOCKS } from '../clouds/cloud-list.ts'
import { cloudId, tier } from '../clouds/forms.ts'
import type { CloudPower } from '../clouds/machine.ts'
import { otherOwnClouds, ownCloud } from '../clouds/own-clouds.ts'
import type { AccountCore, Held } from './account-core.ts'
import { waitingCloud } from './added-cloud.ts'
import { type CheckoutNeeds, checkoutDestination, createCheckoutPage } from './checkout-page.ts'
import { CHECKOUT_SOURCES } from './checkout-sources.ts'
import { NOT_THERE, type Refusal, refusalOf, SIGN_IN_ENDED } from './refusals.ts'
import type { CloudRequestFailure } from './service-requests.ts'

type Failed = { readonly outcome: 'failed' }
type Unsupported = { readonly outcome: 'unsupported' }
type Blocked<Why> = { readonly outcome: 'blocked'; readonly blocked: Why }

type CloudAddResult =
  /** The person pays in their browser. */
  { readonly outcome: 'opened'; readonly state: CloudAccountState } | Blocked<CloudAddBlock> | Unsupported | Failed
type OrganizationAddResult =
  | { readonly outcome: 'added'; readonly cloudId?: string | undefined }
  /** Another organization of the plan has this name. */
  | { readonly outcome: 'taken' }
  | Blocked<(typeof ORGANIZATION_BLOCKS)[number]>
  | Unsupported
  | Failed
export type CloudColorResult = { readonly outcome: 'saved' | 'refused' } | Unsupported | Failed
type CloudRemoveResult = { readonly outcome: 'removed' | 'refused' | 'gone' } | Unsupported | Failed

const FAILED: Failed = { outcome: 'failed' }
const UNSUPPORTED: Unsupported = { outcome: 'unsupported' }
const notThere = { ...NOT_THERE, means: UNSUPPORTED }
const blockedBy = <Why extends string>(whys: readonly Why[]) =>
  whys.map((blocked) => ({ blocked, means: { outcome: 'blocked' as const, blocked } }))

const color = v.nullish(v.picklist(CLOUD_SWATCHES), null)
const newCloudForm = v.object({
  tier,
  interval: v.optional(v.picklist(['month', 'year']), 'month'),
  name: cloudName,
  color,
  source: v.nullish(v.picklist(CHECKOUT_SOURCES), null),
})
const newOrganizationForm = v.object({ name: cloudName, color })
const coloredForm = v.object({ cloudId, color: v.nullable(v.picklist(CLOUD_SWATCHES)) })
const checkoutForm = v.object({ cloudContractVersion: v.optional(v.literal(1)), cloudId, checkoutUrl: v.unknown() })
const addedForm = v.object({ cloud: v.object({ id: cloudId }) })

/** A change to the person's list of Clouds. The service alone makes it, and the app learns of it from the session. */
interface Change<Outcome> {
  readonly method?: 'PATCH'
  readonly route: string
  readonly body: object
  /** What the last session already rules out isn't asked for. */
  readonly ruledOut: (state: CloudAccountState) => Outcome | false | undefined
  readonly refusals: readonly (Refusal<Outcome> & {
    /** Done before the outcome is told. */
    readonly first?: (held: Held, failure: CloudRequestFailure) => unknown
  })[]
  readonly done: (answer: unknown, held: Held) => Promise<Outcome>
}

/** The person's Clouds beyond the first, and the organizations of a Team plan. */
export function createFurtherClouds(core: AccountCore, needs: CheckoutNeeds) {
  const { t, adding } = core
  const checkout = createCheckoutPage(core, { ...needs, purchase: adding })
  const checkoutPage = (url: unknown) => checkoutDestination(url, { staging: core.origin === STAGING_CLOUD_ORIGIN })

  async function readAgain(held: Held) {
    if (core.holds(held)) await needs.refresh().catch(() => {})
  }
  const signInEnded = { ...SIGN_IN_ENDED, means: FAILED, first: readAgain }

  async function make<Outcome>(change: Change<Outcome>): Promise<Outcome | Failed> {
    const { method = 'POST', route, body, ruledOut, refusals, done } = change
    const held = core.connected()
    if (!held) return FAILED
    const already = ruledOut(core.state())
    if (already) return already
    const asked = await core.post(held, route, body, { method }).then(
      (answer) => ({ answer }),
      (failure) => ({ failure }),
    )
    if ('answer' in asked) return done(asked.answer, held)
    const refusal = refusalOf(asked.failure, [signInEnded, ...refusals])
    await refusal?.first?.(held, asked.failure)
    return refusal?.means ?? FAILED
  }

  /** For a change that is there at once. */
  const shownWith =
    <Outcome>(outcome: (answer: unknown) => Outcome): Change<Outcome>['done'] =>
    async (answer, held) => {
      await readAgain(held)
      return outcome(answer)
    }

  return {
    /** Sells another Cloud, which the person pays for in their browser. */
    async addCloud(input: v.InferInput<typeof newCloudForm>): Promise<CloudAddResult> {
      const wanted = cleaner(newCloudForm)(input)
      if (!wanted) throw new Error(t('native.cloud.invalidAdd'))
      const { tier, interval, name, color, source } = wanted
      const bought: AddedCloud = { cloudId: null, name, color, tier }
      return make<CloudAddResult>({
        route: 'clouds',
        body: withoutMissing({ tier, interval, name, color: color ?? undefined, source: source ?? undefined }),
        ruledOut({ clouds, addCloud }) {
          if (!clouds) return UNSUPPORTED
          return addCloud?.canAdd === false && { outcome: 'blocked', blocked: addCloud.blocked ?? 'cap' }
        },
        refusals: [
          {
            blocked: 'checkout_open',
            means: { outcome: 'blocked', blocked: 'checkout_open' },
            /** The other Cloud's page isn't what the person asked for, so it doesn't open by itself. */
            first(held, { checkoutUrl }) {
              const url = checkoutPage(checkoutUrl)
              if (url && core.holds(held)) checkout.keep(waitingCloud(core.published().clouds, tier) ?? bought, url)
            },
          },
          ...blockedBy(ADD_BLOCKS),
          { status: 409, means: { outcome: 'blocked', blocked: 'cap' } },
          { status: 429, means: { outcome: 'blocked', blocked: 'rate' } },
          notThere,
        ],
        async done(answer, held) {
          const sent = cleaner(checkoutForm)(answer)
          const url = checkoutPage(sent?.checkoutUrl)
          if (!sent || !url || !core.holds(held)) return FAILED
          const opened = await checkout.open({ ...bought, cloudId: sent.cloudId }, url, held)
          return opened ? { outcome: 'opened', state: core.state() } : FAILED
        },
      })
    },
    /** The page on which another Cloud is paid for, once more. False when none is kept. */
    reopenAdd: checkout.reopen,
    /** That page's address, for the person's clipboard alone. */
    addLink: adding.link,
    /** The bought Cloud is open, or announced. */
    addDone: checkout.done,

    /** Adds an organization to the Team plan, which pays for it already. */
    async addOrganization(input: v.InferInput<typeof newOrganizationForm>): Promise<OrganizationAddResult> {
      const wanted = cleaner(newOrganizationForm)(input)
      if (!wanted) throw new Error(t('native.cloud.invalidOrganization'))
      const { name, color } = wanted
      return make<OrganizationAddResult>({
        route: 'organizations',
        body: withoutMissing({ name, color: color ?? undefined }),
        // Whether one more may come is for the service to say, with its reason.
        ruledOut: ({ organizations }) => !organizations && UNSUPPORTED,
        refusals: [
          ...blockedBy(ORGANIZATION_BLOCKS),
          { code: 'name_taken', means: { outcome: 'taken' } },
          { status: 429, means: { outcome: 'blocked', blocked: 'rate' } },
          notThere,
        ],
        done: shownWith((answer) =>
          withoutMissing({ outcome: 'added' as const, cloudId: cleaner(addedForm)(answer)?.cloud.id }),
        ),
      })
    },

    /** Null for the plain look. */
    async setCloudColor(id: string, color: string | null): Promise<CloudColorResult> {
      const wanted = cleaner(coloredForm)({ cloudId: id, color })
      if (!wanted) throw new Error(t('native.cloud.invalidColor'))
      return make<CloudColorResult>({
        method: 'PATCH',
        route: `clouds/${id}`,
        body: { color: wanted.color },
        ruledOut: ({ clouds }) => !clouds?.some((cloud) => cloud.id === id && cloud.managed) && UNSUPPORTED,
        refusals: [{ status: 403, means: { outcome: 'refused' } }, notThere],
        done: shownWith(() => ({ outcome: 'saved' })),
      })
    },

    /** Takes a Cloud that has ended off the person's list. */
    async hideCloud(id: string): Promise<CloudRemoveResult> {
      if (!v.is(cloudId, id)) throw new Error(t('native.cloud.invalidRemove'))
      return make<CloudRemoveResult>({
        route: `clouds/${id}/hide`,
        body: {},
        ruledOut: ({ clouds }) => !clouds?.some((cloud) => cloud.id === id && cloud.removable) && UNSUPPORTED,
        refusals: [
          { code: 'not_removable', means: { outcome: 'refused' }, first: readAgain },
          { code: 'not_found', means: { outcome: 'gone' }, first: readAgain },
          notThere,
        ],
        done: shownWith(() => ({ outcome: 'removed' })),
      })
    },

    /** Whether a Cloud of the person's own is at this address. */
    isOwnCloud(origin: string | null | undefined): boolean {
      const { machine, clouds = [] } = core.state()
      return Boolean(origin) && [machine, ...clouds.filter(ownCloud)].some((cloud) => cloud?.origin === origin)
    },
    /** One of the person's own Clouds beside My Cloud, by its address. */
    otherOwnCloudAt: (origin: string) => otherOwnClouds(core.state().clouds).find((cloud) => cloud.origin === origin),
    /** Whether the Cloud at this address sleeps, by the service's last word. Plans that never sleep have none. */
    powerOf(origin: string): CloudPower | undefined {
      const { machine, clouds = [] } = core.published()
      return origin ? [machine, ...clouds].find((cloud) => cloud?.origin === origin)?.power : undefined
    },
  }
}
