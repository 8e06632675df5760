import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { digest } from '../../digest.ts'
import { type Rows, refused, row } from '../../http.ts'
import type { Hosted } from '../hosted.ts'

interface Consent {
  /** The account's, or the digest of the receipt that an e-mail address alone was given. */
  readonly id: string
  readonly status: string
  readonly textVersion: string
  readonly email?: string
}

const answerForm = v.object({ status: v.picklist(['opted_in', 'declined', 'withdrawn']), textVersion: v.string() })
const withoutAccount = v.union([
  v.object({
    status: v.literal('opted_in'),
    email: v.pipe(v.string(), v.email()),
    installId: v.string(),
    textVersion: v.string(),
  }),
  v.object({ status: v.picklist(['declined', 'withdrawn']), receipt: v.string() }),
])

/** Who wants news of the product by e-mail. */
export const rows: Rows<Hosted> = ({ accounts, store }) => {
  const consents = store.records<Consent>('consent')
  const consentOf = (account: string) => {
    const { status, textVersion } = consents.get(account) ?? {}
    return { cloudContractVersion: 1, consent: status ? { status, textVersion } : null }
  }

  return [
    row({
      at: 'GET /api/cloud/desktop/updates-consent',
      who: ['device'],
      answer: ({ caller }) => consentOf(accounts.ofDevice(caller).id),
    }),
    row({
      at: 'POST /api/cloud/desktop/updates-consent',
      who: ['device'],
      body: answerForm,
      answer({ caller, body }) {
        const { id } = accounts.ofDevice(caller)
        consents.put({ id, ...body })
        return consentOf(id)
      },
    }),
    row({
      at: 'POST /api/updates-consent',
      who: 'anybody',
      body: withoutAccount,
      answer({ body }) {
        if ('receipt' in body) {
          const known = consents.change(digest(body.receipt), { status: body.status })
          return known ? { ok: true } : refused(404, 'unknown_receipt')
        }
        const { email, status, textVersion, installId } = body
        // Whoever asks again gets no second one, of which only the last would be known there.
        const receipt = createHash('sha256').update(`${installId} ${email}`).digest('base64url')
        consents.put({ id: digest(receipt), email, status, textVersion })
        return { receipt }
      },
    }),
  ]
}
