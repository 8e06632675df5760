import * as v from 'valibot'
import { ORGANIZATION_ENDED } from '../../../desktop/ground/token-forms.ts'
import { createDeviceCodes, decisionForm, deviceForm } from '../../device-codes.ts'
import { Answer, type Rows, refused, row } from '../../http.ts'
import type { Organization } from '../organization.ts'

/** Signing a computer in: it shows a code, and a person approves it on the portal's page. */
export const rows: Rows<Organization> = ({ id, control, devices, clock, random, origin }) => {
  const codes = createDeviceCodes({ clock, random, lastS: 600 })

  return [
    row({
      at: 'GET /api/public/config',
      who: 'anybody',
      answer: () => ({
        desktopContractVersion: 1,
        capabilities: { desktopEnrollment: true, deviceRenewal: 1, library: 1 },
        ...(control.state().organization.ended && { access: ORGANIZATION_ENDED }),
      }),
    }),
    row({
      at: 'POST /api/desktop/enrollment',
      who: 'anybody',
      body: deviceForm,
      answer: ({ body }) => codes.begin(body, `${origin()}/enroll`),
    }),
    row({
      at: 'POST /api/desktop/enrollment/token',
      who: 'anybody',
      body: v.object({ deviceCode: v.string() }),
      answer({ body }) {
        const approved = codes.poll(body.deviceCode)
        if (approved instanceof Answer) return approved
        const { token, device } = devices.signIn(approved)
        const { email, expiresAt } = device
        return { accessToken: token, expiresAt, device: { id: device.id, organizationId: id, email } }
      },
    }),
    row({ at: 'GET /enroll/device', who: 'anybody', answer: ({ query }) => codes.shown(query.get('code') ?? '') }),
    row({
      at: 'POST /enroll/device',
      who: 'anybody',
      body: v.object(decisionForm),
      answer: ({ body }) => (codes.decide(body) ? {} : refused(404, 'not_found')),
    }),
  ]
}
