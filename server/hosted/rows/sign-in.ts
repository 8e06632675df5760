import * as v from 'valibot'
import { createDeviceCodes, decisionForm, deviceForm } from '../../device-codes.ts'
import { Answer, type Rows, refused, row } from '../../http.ts'
import { identityOf } from '../accounts.ts'
import type { Hosted } from '../hosted.ts'

const decision = v.object({
  ...decisionForm,
  /** A plan to buy next, as the app's address has it. */
  plan: v.optional(v.string()),
  src: v.optional(v.string()),
})

/** Signing a computer in: it shows a code, and a person who is signed in here approves it in their browser. */
export const rows: Rows<Hosted> = ({ accounts, checkouts, clock, random, origin }) => {
  const codes = createDeviceCodes({ clock, random, lastS: 900 })

  return [
    row({
      at: 'POST /api/cloud/desktop/authorize',
      who: 'anybody',
      body: deviceForm,
      answer: ({ body }) => ({ cloudContractVersion: 1, ...codes.begin(body, `${origin()}/cloud/desktop`) }),
    }),
    row({
      at: 'POST /api/cloud/desktop/token',
      who: 'anybody',
      body: v.object({ deviceCode: v.string() }),
      answer({ body }) {
        const approved = codes.poll(body.deviceCode)
        if (approved instanceof Answer) return approved
        const account = accounts.of(approved.email)
        const { token, device } = accounts.signIn(account, approved)
        return { ...identityOf(account, device), accessToken: token }
      },
    }),
    row({
      at: 'GET /cloud/desktop/device',
      who: 'anybody',
      answer: ({ query }) => codes.shown(query.get('code') ?? ''),
    }),
    row({
      at: 'POST /cloud/desktop/device',
      who: 'anybody',
      body: decision,
      answer({ body }) {
        if (!codes.decide(body)) return refused(404, 'not_found')
        const { email, plan, src: source = '' } = body
        const account = email && plan ? accounts.of(email) : undefined
        if (account && plan && !accounts.pays(account)) checkouts.start(account, { plan, source })
        return {}
      },
    }),
  ]
}
