import * as v from 'valibot'
import { type Rows, row } from '../../http.ts'
import { modelsToken } from '../devices.ts'
import { usual } from '../gives.ts'
import type { Organization } from '../organization.ts'

const reportForm = v.object({
  platform: v.string(),
  appVersion: v.optional(v.string()),
  policyVersion: v.optional(v.number()),
})

/** What a signed-in computer gets, for as long as it is signed in. */
export const rows: Rows<Organization> = ({ id: organizationId, name, control, devices, packages }) => [
  row({
    at: 'GET /api/desktop/session',
    who: ['device'],
    answer({ caller, headers }) {
      const { id, email, expiresAt } = devices.get(caller.id)
      const { ended: _, packages: __, ...wished } = control.state().organization
      const gives = Object.entries({ ...usual(), library: packages.pointer(), ...wished }).filter(
        ([, part]) => part !== null,
      )
      return {
        desktopContractVersion: 1,
        modelAccessToken: modelsToken(headers.authorization?.replace('Bearer ', '') ?? ''),
        device: { id, organizationId, email, expiresAt, revokedAt: null },
        organization: { id: organizationId, name },
        ...Object.fromEntries(gives),
      }
    },
  }),
  row({
    at: 'DELETE /api/desktop/session',
    who: ['device'],
    answer: ({ caller }) => void devices.revoke(caller.id ?? ''),
  }),
  row({
    at: 'POST /api/desktop/session/renew',
    who: ['device'],
    body: reportForm,
    answer({ caller, body: { platform: _, ...about } }) {
      devices.reported(caller.id ?? '', about, { renews: true })
      const { id, email, expiresAt } = devices.get(caller.id)
      return { device: { id, organizationId, email }, expiresAt }
    },
  }),
  row({
    at: 'POST /api/desktop/heartbeat',
    who: ['device'],
    body: reportForm,
    answer: ({ caller, body: { platform: _, ...about } }) => void devices.reported(caller.id ?? '', about),
  }),
  /** Built in as the bots are: a model says what it was told, and whose it is. */
  row({
    at: 'POST /api/models/answer',
    who: ['member'],
    body: v.object({ model: v.string(), text: v.string() }),
    answer: ({ body: { model, text } }) => ({ text: `${text} — ${model} of ${name}` }),
  }),
]
