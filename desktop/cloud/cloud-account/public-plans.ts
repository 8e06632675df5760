import { type CloudOffer, parsePublicOffer, SIGN_IN_ONLY_OFFER } from '../clouds/offer.ts'
import type { AccountCore } from './account-core.ts'
import { NOT_THERE, refusalOf } from './refusals.ts'

/** How long an answer counts, and how long a failure does. */
const GOOD_MS = 600_000
const FAILED_MS = 30_000

/** What anybody may buy, which the service tells without a sign-in. Nothing while it can't be read. */
export function createPublicPlans({ ask, clock }: Pick<AccountCore, 'ask' | 'clock'>) {
  let known: { readonly offer: CloudOffer | undefined; readonly until: number } | undefined
  let underWay: Promise<CloudOffer | undefined> | undefined

  async function read(): Promise<CloudOffer | undefined> {
    // Whoever signs in or out meanwhile waits for the same answer.
    const request = { path: '/api/public/config', timeoutMs: 10_000, signal: undefined }
    const offer = await ask('', request).then(
      parsePublicOffer,
      (failure) => refusalOf(failure, [{ ...NOT_THERE, means: SIGN_IN_ONLY_OFFER }])?.means,
    )
    known = { offer, until: clock.now() + (offer ? GOOD_MS : FAILED_MS) }
    underWay = undefined
    return offer
  }

  return async () => {
    if (known && known.until > clock.now()) return known.offer
    underWay ??= read()
    return underWay
  }
}
