import * as v from 'valibot'
import { type Caller, type Rows, refused, row, sentBytes } from '../../http.ts'
import type { ControlPlane } from '../control-plane.ts'

const at = '/v1/installations/self/endpoint'

/** A computer's address, and the line of the connector that serves it. */
export const rows: Rows<ControlPlane> = ({ installations, addresses }) => {
  function own({ id }: Caller) {
    const installation = installations.get(id)
    if (!installation) throw new Error('a computer signs with a credential of none')
    return installation
  }

  return [
    row({
      at: `GET ${at}`,
      who: ['installation'],
      answer({ caller }) {
        const installation = own(caller)
        const { endpoint: status } = installation
        return { endpoint: status ? { url: addresses.urlOf(installation), status } : null }
      },
    }),
    row({
      at: `POST ${at}`,
      who: ['installation'],
      body: v.strictObject({
        appVersion: v.optional(v.string()),
        legacyDevices: v.optional(v.number()),
        kind: v.optional(v.picklist(['desktop', 'server'])),
      }),
      async answer({ caller }) {
        if (own(caller).endpoint === 'deleting') return refused(409, 'endpoint_busy')
        const connectorToken = await addresses.make(own(caller))
        return { endpoint: { url: addresses.urlOf(own(caller)) }, connectorToken }
      },
    }),
    row({
      at: `DELETE ${at}`,
      who: ['installation'],
      answer: async ({ caller }) =>
        (await addresses.remove(own(caller))) ? {} : refused(503, 'endpoint_cleanup_pending'),
    }),
    row({
      at: 'GET /v1/connector',
      who: ['connector'],
      answer: ({ caller, gone }) => sentBytes(addresses.line(caller.id ?? '', gone), 'text/plain'),
    }),
  ]
}
