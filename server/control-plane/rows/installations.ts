import * as v from 'valibot'
import { answered, type Caller, type Rows, refused, row } from '../../http.ts'
import type { ControlPlane } from '../control-plane.ts'
import type { Installation } from '../installations.ts'

const MOST = 20
const text = v.pipe(v.string(), v.minLength(1), v.maxLength(128))

/** What others than the control plane may know of one. */
const told = ({ id, clientInstanceId, name, platform, appVersion }: Installation) => ({
  ...{ id, clientInstanceId, name, platform },
  appVersion: appVersion ?? null,
})

/** The computers of a person. */
export const rows: Rows<ControlPlane> = ({ installations, addresses }) => {
  const ofCaller = (caller: Caller, id: string | undefined) =>
    installations.of(caller.id).find((installation) => installation.id === id)

  return [
    row({
      at: 'GET /healthz',
      who: 'anybody',
      answer: () => ({ ok: true, service: 'marlzelk-control-plane' }),
    }),
    row({
      at: 'GET /v1/installations',
      who: ['account'],
      answer: ({ caller }) => ({ installations: installations.of(caller.id).map(told) }),
    }),
    row({
      at: 'POST /v1/installations',
      who: ['account'],
      body: v.strictObject({
        clientInstanceId: text,
        name: text,
        platform: v.picklist(['windows', 'darwin', 'linux']),
        appVersion: v.optional(text),
        kind: v.optional(v.picklist(['desktop', 'server'])),
      }),
      answer({ caller, body: { kind: _, ...about } }) {
        const there = installations.of(caller.id)
        if (there.some(({ clientInstanceId }) => clientInstanceId === about.clientInstanceId))
          return refused(409, 'installation_exists')
        if (there.length >= MOST) return refused(409, 'installation_limit_reached')
        const { installation, credential } = installations.register({ ...about, of: caller.id ?? '' })
        return answered({ installation: told(installation), credential, credentialExpiresAt: null }, { status: 201 })
      },
    }),
    row({
      at: 'POST /v1/installations/:id/credentials/rotate',
      who: ['account'],
      answer({ caller, path }) {
        const installation = ofCaller(caller, path.id)
        if (!installation) return refused(404, 'not_found')
        return { credential: installations.rotate(installation.id), credentialExpiresAt: null }
      },
    }),
    row({
      at: 'DELETE /v1/installations/:id',
      who: ['account'],
      async answer({ caller, path }) {
        const installation = ofCaller(caller, path.id)
        if (!installation) return refused(404, 'not_found')
        installations.remove(installation.id)
        await addresses.drop(installation.id)
        return {}
      },
    }),
    row({
      at: 'GET /v1/installations/self',
      who: ['installation'],
      answer({ caller }) {
        const installation = installations.get(caller.id)
        return { installation: installation && told(installation), credentialExpiresAt: null }
      },
    }),
  ]
}
