import * as v from 'valibot'
import { TOKEN_PREFIXES } from '../../../desktop/ground/token-forms.ts'
import { type Rows, refused, row } from '../../http.ts'
import type { Hosted } from '../hosted.ts'

/** What a sign-in includes for its computer's own server: an address here, and a new token with each ask. */
export const rows: Rows<Hosted> = ({ accounts, installations, random, origin }) => {
  const at = (path: string) => ({ cloudContractVersion: 1, url: `${origin()}/api/cloud/${path}` })

  return [
    row({
      at: 'POST /api/cloud/desktop/services/x',
      who: ['device'],
      body: v.object({}),
      answer: ({ caller }) =>
        accounts.pays(accounts.ofDevice(caller))
          ? { ...at('services/x'), token: TOKEN_PREFIXES.research + random.secret() }
          : refused(402, 'subscription_inactive'),
    }),
    row({
      at: 'POST /api/cloud/desktop/services/pages',
      who: ['device'],
      body: v.object({}),
      answer: () => ({ ...at('pages/token'), token: TOKEN_PREFIXES.pages + random.secret() }),
    }),
    row({
      at: 'POST /api/cloud/desktop/services/connected-apps',
      who: ['device'],
      body: v.object({}),
      answer: () => ({ ...at('connected-apps'), ...installations.add() }),
    }),
    row({
      at: 'GET /api/cloud/connected-apps/v1/me',
      who: ['installation'],
      answer: ({ caller }) => ({ installationId: caller.id }),
    }),
    row({
      at: 'POST /api/cloud/connected-apps/v1/installations',
      who: 'anybody',
      // The service alone registers computers there: those that are signed in.
      answer: () => refused(403, 'registration_key_required'),
    }),
  ]
}
