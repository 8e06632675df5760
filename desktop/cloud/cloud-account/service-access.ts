import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { PAGES_TOKEN, RESEARCH_TOKEN } from '../../ground/token-forms.ts'
import type { AccountCore } from './account-core.ts'
import { CloudRequestFailure } from './service-requests.ts'

interface Service<Access> {
  readonly name: string
  readonly route: string
  /** How the service says that it isn't there for this sign-in. */
  readonly notOffered: readonly number[]
  readonly form: v.GenericSchema<unknown, Access>
}

/**
 * What a sign-in includes for this computer's server: an address and a token for it. Null when the service isn't there
 * for this sign-in; fails when nobody can tell. Each ask gives a new token, so ask once and keep it.
 */
export function createServiceAccess(core: AccountCore) {
  const address = (fits: (url: URL) => boolean) =>
    v.pipe(
      v.string(),
      v.check((given) => {
        const url = URL.parse(given)
        return url !== null && fits(url)
      }),
    )
  const token = (form: RegExp) => v.pipe(v.string(), v.regex(form))
  /** Tokens of the hosted service never go to anybody else's address. */
  const own = address(({ origin }) => origin === core.origin)

  const access =
    <Access>({ name, route, notOffered, form }: Service<Access>) =>
    async (): Promise<Access | null> => {
      if (!core.isOpen()) throw new Error('Another account is taking over.')
      const held = core.held()
      if (!held) return null
      try {
        const answer = await core.post(held, route)
        const sent = Object(answer).cloudContractVersion === 1 ? cleaner(form)(answer) : undefined
        if (!sent) throw new Error(`Invalid Cloud ${name} response.`)
        return sent
      } catch (error) {
        if (error instanceof CloudRequestFailure && notOffered.includes(error.status)) return null
        throw error
      }
    }

  return {
    /** For paid plans. */
    xResearchAccess: access({
      name: 'X research',
      route: 'services/x',
      notOffered: [402, 404],
      form: v.object({ url: own, token: token(RESEARCH_TOKEN) }),
    }),
    pagesAccess: access({
      name: 'pages',
      route: 'services/pages',
      notOffered: [404],
      form: v.object({ url: own, token: token(PAGES_TOKEN) }),
    }),
    /** Registers this computer anew with each ask. */
    connectedAppsAccess: access({
      name: 'connected-apps',
      route: 'services/connected-apps',
      notOffered: [404],
      form: v.object({
        url: address(({ protocol }) => protocol === 'https:'),
        installationId: token(/^[\w-]{1,128}$/),
        token: token(/^[0-9a-f]{64}$/),
      }),
    }),
  }
}
