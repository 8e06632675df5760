import * as v from 'valibot'
import { cleanEmail } from '../../ground/clean-email.ts'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, isRecord, lenient } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { ACCOUNT_TOKEN, INSTALLATION_CREDENTIAL } from '../../ground/token-forms.ts'
import { ControlPlaneError, isRefused } from './control-plane-error.ts'
import { controlPlaneOrigin } from './control-plane-origin.ts'
import {
  clientInstanceForm,
  connectorTokenForm,
  type Installation,
  installationForm,
  isUuid,
  originForm,
  userForm,
} from './forms.ts'

/** Who signs a request: the person by their sign-in, or this computer by a credential of its own. */
const SIGNS = { account: ACCOUNT_TOKEN, installation: INSTALLATION_CREDENTIAL } as const

interface Route {
  readonly at: string
  readonly signedBy?: keyof typeof SIGNS
  /** What a good answer looks like. Without a form, any success is one, also an empty one. */
  readonly good?: v.GenericSchema<unknown, unknown>
}
const anyAnswer = v.record(v.string(), v.unknown())
const self = '/v1/installations/self'

const ROUTES = {
  health: { at: 'GET /healthz', good: anyAnswer },
  sendCode: { at: 'POST /api/auth/email-otp/send-verification-otp', good: anyAnswer },
  signIn: { at: 'POST /api/auth/sign-in/email-otp', good: anyAnswer },
  signOut: { at: 'POST /api/auth/sign-out', signedBy: 'account', good: anyAnswer },
  me: { at: 'GET /v1/me', signedBy: 'account', good: v.object({ user: userForm }) },
  installations: {
    at: 'GET /v1/installations',
    signedBy: 'account',
    good: v.object({ installations: v.array(installationForm) }),
  },
  register: {
    at: 'POST /v1/installations',
    signedBy: 'account',
    good: v.object({ installation: installationForm, ...credentialForm() }),
  },
  rotate: {
    at: 'POST /v1/installations/:id/credentials/rotate',
    signedBy: 'account',
    good: v.object(credentialForm()),
  },
  revoke: { at: 'DELETE /v1/installations/:id', signedBy: 'account' },
  self: {
    at: `GET ${self}`,
    signedBy: 'installation',
    good: v.object({ installation: lenient(installationForm), credentialExpiresAt: expiryForm() }),
  },
  makeEndpoint: {
    at: `POST ${self}/endpoint`,
    signedBy: 'installation',
    good: v.object({ endpoint: v.object({ url: originForm }), connectorToken: connectorTokenForm }),
  },
  endpoint: {
    at: `GET ${self}/endpoint`,
    signedBy: 'installation',
    good: v.object({
      endpoint: v.nullable(
        v.object({
          url: originForm,
          status: v.fallback(
            v.picklist(['pending', 'provisioning', 'ready', 'deleting', 'deleted', 'error', 'unknown']),
            'unknown',
          ),
        }),
      ),
    }),
  },
  removeEndpoint: { at: `DELETE ${self}/endpoint`, signedBy: 'installation' },
  relayToken: { at: `POST ${self}/relay-token`, signedBy: 'installation', good: anyAnswer },
} as const satisfies { readonly [name: string]: Route }

function credentialForm() {
  return { credential: v.pipe(v.string(), v.regex(INSTALLATION_CREDENTIAL)), credentialExpiresAt: expiryForm() }
}
function expiryForm() {
  return v.fallback(v.nullable(v.pipe(v.number(), v.safeInteger())), null)
}

type Good<Named extends Route> = Named extends { readonly good: infer Form extends v.GenericSchema }
  ? v.InferOutput<Form>
  : undefined

export type InstallationKind = 'desktop' | 'server'
export interface InstallationGrant {
  readonly installation: Installation
  readonly credential: string
  /** Milliseconds since 1970; null for one that lasts. */
  readonly credentialExpiresAt: number | null
}
export type EndpointGrant = Good<typeof ROUTES.makeEndpoint>

const HEALTH_MS = 3_000

/**
 * The one way to the control plane: it signs the person in, knows their computers, and gives each its secure address and
 * its tokens for the relay. It keeps nothing between two calls. Each fails with a `ControlPlaneError` alone.
 */
export function createControlPlaneClient({
  baseURL,
  fetch,
  clock,
  timeoutMs = 15_000,
}: {
  readonly baseURL: string
  readonly fetch: Fetch
  readonly clock?: Clock
  readonly timeoutMs?: number
}) {
  const origin = controlPlaneOrigin(baseURL)
  if (!origin) throw new ControlPlaneError('control_plane_unavailable')

  async function send<Named extends Route>(
    { at, signedBy, good }: Named,
    { bearer = '', id = '', body, withinMs = timeoutMs }: Request = {},
  ): Promise<{ readonly said: Good<Named>; readonly headers: Headers; readonly status: number }> {
    if (signedBy && !SIGNS[signedBy].test(bearer)) throw new ControlPlaneError('signed_out', 401)
    const [method = '', path = ''] = at.split(' ')
    const answer = await ask(origin + path.replace(':id', encodeURIComponent(id)), {
      fetch,
      method,
      headers: {
        ...(signedBy && { authorization: `Bearer ${bearer}` }),
        // What looks like a browser's request is let in there only with the name of a trusted page, and nowhere else.
        ...(path.startsWith('/api/auth/') && { origin }),
      },
      json: body,
      wholeMs: withinMs,
      ...(clock && { clock }),
    })
    if (answer.outcome === 'nothing') throw new ControlPlaneError('network_unavailable')
    const { status, headers } = answer
    const json = answer.outcome === 'answer' ? answer.json : undefined
    if (!answer.ok) throw refusal(status, headers, json)
    if (!good) return { said: undefined as Good<Named>, headers, status }
    if (!isRecord(json)) throw new ControlPlaneError('invalid_response', status)
    const said = cleaner(good)(json)
    if (!said) throw new ControlPlaneError('invalid_response')
    return { said: said as Good<Named>, headers, status }
  }

  /** One that is older knows no kinds, and refuses whatever it doesn't know. */
  async function sendWithKind<Named extends Route>(route: Named, { body, ...request }: Request, kind: unknown) {
    if (kind !== 'desktop' && kind !== 'server') return send(route, { ...request, body })
    return send(route, { ...request, body: { ...body, kind } }).catch((error) => {
      if (error.code !== 'invalid_request' || error.status !== 400) throw error
      return send(route, { ...request, body })
    })
  }

  const listInstallations = async (accountToken: string): Promise<readonly Installation[]> =>
    (await send(ROUTES.installations, { bearer: accountToken })).said.installations

  return {
    origin,

    async health(): Promise<true> {
      const { said } = await send(ROUTES.health, { withinMs: Math.min(timeoutMs, HEALTH_MS) })
      if (said.ok === true && said.service === 'marlzelk-control-plane') return true
      throw new ControlPlaneError('control_plane_unavailable')
    },

    /** Has a code mailed. Nobody learns by it whether the address has an account. */
    async requestOTP(address: unknown): Promise<{ readonly email: string }> {
      const email = cleanEmail(address)
      if (!email) throw new ControlPlaneError('invalid_email')
      await send(ROUTES.sendCode, { body: { email, type: 'sign-in' } })
      return { email }
    },

    async verifyOTP(address: unknown, code: unknown) {
      const email = cleanEmail(address)
      if (!email) throw new ControlPlaneError('invalid_email')
      const otp = typeof code === 'string' && code.length <= 32 ? code.replace(/[\s-]/g, '') : ''
      if (!/^\d{8}$/.test(otp)) throw new ControlPlaneError('invalid_otp')
      const { said, headers, status } = await send(ROUTES.signIn, {
        body: { email, otp, name: email.split('@', 1)[0] },
      })
      // The body may name another token, which is none of ours.
      const accountToken = headers.get('set-auth-token') ?? ''
      const user = cleaner(userForm)(said.user)
      if (!ACCOUNT_TOKEN.test(accountToken) || user?.email !== email)
        throw new ControlPlaneError('invalid_response', status)
      return { accountToken, user }
    },

    me: async (accountToken: string) => (await send(ROUTES.me, { bearer: accountToken })).said.user,
    listInstallations,

    /** This computer's own credential: the one it has, if that is still good, else a new one. */
    async ensureInstallation({
      accountToken,
      currentCredential,
      clientInstanceId,
      kind,
      ...about
    }: {
      readonly accountToken: string
      /** An empty text for none. */
      readonly currentCredential: string
      readonly clientInstanceId: string
      readonly name: string
      readonly platform: string
      readonly appVersion?: string | undefined
      readonly kind?: InstallationKind | undefined
    }): Promise<InstallationGrant> {
      if (!v.is(clientInstanceForm, clientInstanceId)) throw new ControlPlaneError('invalid_client_identity')
      if (INSTALLATION_CREDENTIAL.test(currentCredential)) {
        const own = await send(ROUTES.self, { bearer: currentCredential }).catch((error) => {
          // Whatever else is wrong may pass, and the credential is good until it is refused.
          if (!isRefused(error)) throw error
        })
        const { installation, credentialExpiresAt = null } = own?.said ?? {}
        if (installation?.clientInstanceId === clientInstanceId)
          return { installation, credential: currentCredential, credentialExpiresAt }
      }

      const known = (await listInstallations(accountToken)).find((one) => one.clientInstanceId === clientInstanceId)
      if (known) {
        const { said } = await send(ROUTES.rotate, { bearer: accountToken, id: known.id })
        return { installation: known, ...said }
      }
      const body = { clientInstanceId, ...about }
      return (await sendWithKind(ROUTES.register, { bearer: accountToken, body }, kind)).said
    },

    /** The secure address, and what lets this computer serve it: each time anew. */
    async ensureEndpoint(
      credential: string,
      {
        appVersion,
        legacyDevices,
        kind,
      }: {
        readonly appVersion?: string | undefined
        /** How many paired phones can't use the relay. */
        readonly legacyDevices?: number | undefined
        readonly kind?: InstallationKind | undefined
      } = {},
    ): Promise<EndpointGrant> {
      const version = reportableVersion(appVersion)
      const isCount = Number.isInteger(legacyDevices) && Number(legacyDevices) >= 0 && Number(legacyDevices) <= 100
      const body = { ...(version && { appVersion: version }), ...(isCount && { legacyDevices }) }
      const request = { bearer: credential, ...(Object.keys(body).length && { body }) }
      return (await sendWithKind(ROUTES.makeEndpoint, request, kind)).said
    },

    /** The control plane's word on the address; null for none. */
    getEndpoint: async (credential: string) => (await send(ROUTES.endpoint, { bearer: credential })).said.endpoint,
    async deleteEndpoint(credential: string) {
      await send(ROUTES.removeEndpoint, { bearer: credential })
    },

    /** As it comes: whoever uses it reads it strictly. */
    async relayToken(
      credential: string,
      {
        appVersion,
        devices,
        kind,
      }: {
        readonly appVersion: string
        readonly devices: { readonly e2e: number; readonly legacy: number }
        readonly kind?: InstallationKind
      },
    ): Promise<Readonly<Record<string, unknown>>> {
      const version = reportableVersion(appVersion)
      if (!version) throw new ControlPlaneError('invalid_request')
      const { e2e, legacy } = devices
      const body = { appVersion: version, devices: { e2e, legacy } }
      return (await sendWithKind(ROUTES.relayToken, { bearer: credential, body }, kind)).said
    },

    async revokeInstallation(accountToken: string, id: string) {
      if (!isUuid(id)) throw new ControlPlaneError('signed_out', 401)
      await send(ROUTES.revoke, { bearer: accountToken, id })
    },

    async signOut(accountToken: string) {
      if (ACCOUNT_TOKEN.test(accountToken)) await send(ROUTES.signOut, { bearer: accountToken })
    },
  }
}
export type ControlPlaneClient = ReturnType<typeof createControlPlaneClient>

interface Request {
  readonly bearer?: string
  /** The installation that the path names. */
  readonly id?: string
  readonly body?: object
  readonly withinMs?: number
}

const CODES: { readonly [status: number]: string } = {
  400: 'invalid_request',
  401: 'unauthorized',
  403: 'forbidden',
  404: 'not_found',
  405: 'method_not_allowed',
  409: 'conflict',
  413: 'request_too_large',
  415: 'unsupported_media_type',
  422: 'invalid_request',
  429: 'rate_limited',
}

function refusal(status: number, headers: Headers, json: unknown): ControlPlaneError {
  const { error, tunnel } = isRecord(json) ? json : {}
  const own = typeof error === 'string' && /^[a-z0-9_]{1,64}$/.test(error) ? error : undefined
  const code = own ?? CODES[status] ?? (status >= 500 ? 'control_plane_unavailable' : 'request_failed')
  const [seconds] = headers.get('retry-after')?.match(/^\s*\d{1,6}\s*$/) ?? []
  return new ControlPlaneError(code, status, headers.get('x-request-id'), Number(seconds ?? 0) * 1000, tunnel)
}

/** The version as it can be told; nothing for a text that no version looks like. */
function reportableVersion(version: unknown): string | undefined {
  const text = typeof version === 'string' ? version.trim() : ''
  return /^\P{Cc}{1,64}$/u.test(text) ? text : undefined
}
