import { createMadeUpClock, unlessCalledOff } from '../../../test/support/made-up-clock.ts'
import { ORGANIZATION_ENDED, TOKEN_PREFIXES } from '../../ground/token-forms.ts'
import { createPortalClient } from './portal-client.ts'
import type { PortalState } from './portal-state.ts'

export const DAY_MS = 86_400_000
export const ORIGIN = 'https://portal.example'
export const TOKEN = `${TOKEN_PREFIXES.organization}${'t'.repeat(43)}`
export const OTHER_TOKEN = `${TOKEN_PREFIXES.organization}${'u'.repeat(43)}`
export const MODELS = `${TOKEN_PREFIXES.models}${'m'.repeat(43)}`
const ID = '0'.repeat(36)

export const policy = {
  version: 2,
  companyModelsOnly: true,
  allowedEngines: ['builtIn'],
  mcp: { allowCustom: false, allowlist: ['notes'] },
  computers: { thisComputer: false, localVm: true, box: true, vps: true },
  remoteAccess: false,
}
export const grant = {
  portalOrigin: ORIGIN,
  token: TOKEN,
  deviceId: ID,
  organizationId: ID,
  email: 'ana@example.com',
  expiresAt: 30 * DAY_MS,
}

type End = () => Response | Promise<Response>
const refusal =
  (status: number, error: string, more: object = {}): End =>
  () =>
    Response.json({ error, ...more }, { status })
/** How requests can end, other than well. */
export const ends = {
  refusal,
  /** Somebody else's page, in the portal's place. */
  page: () => new Response('<!doctype html>Checking your browser', { status: 403 }),
  /** Its words must not reach anybody. */
  nothing: () => Promise.reject(new TypeError(`fetch failed: Bearer ${TOKEN}`)),
  ended: refusal(503, 'unavailable', { code: ORGANIZATION_ENDED }),
}

/** A client with a made-up portal, clock, browser, file and server around it. */
export function createMadeUpPortal({ saved = null as unknown } = {}) {
  const clock = createMadeUpClock()
  const states: PortalState[] = []
  const asked: string[] = []
  const requests: RequestInit[] = []
  const pages: string[] = []
  /** All that the bots' server was told, as "connection …", with the portal's requests in between. */
  const told: string[] = []
  /** What happened to the organization's packages. */
  const packages: [what: string, given?: object][] = []
  const company = { id: ID, name: 'Acme' }
  const device = { id: ID, organizationId: ID, email: grant.email }
  const session = {
    desktopContractVersion: 1,
    modelAccessToken: MODELS,
    device: { ...device, revokedAt: null as unknown, expiresAt: grant.expiresAt },
    organization: company,
    providers: [{ id: 'openai', configured: true, models: ['gpt-acme'], price: 1 }],
  } as Record<string, unknown> & { device: object }
  const config = { desktopContractVersion: 1, capabilities: { desktopEnrollment: true } as object }
  const good: Record<string, () => object> = {
    'GET /api/public/config': () => config,
    'POST /api/desktop/enrollment': () => ({
      deviceCode: 'd'.repeat(43),
      userCode: 'ABCDE-FGH23',
      verificationUriComplete: `${ORIGIN}/enroll?code=ABCDE-FGH23`,
      expiresIn: 600,
      interval: 5,
    }),
    'POST /api/desktop/enrollment/token': () => ({ accessToken: TOKEN, expiresAt: grant.expiresAt, device }),
    'GET /api/desktop/session': () => session,
  }
  /** What the portal answers, by route. A route without an answer of its own is answered well. */
  const answers: Record<string, End | undefined> = {}
  const file = {
    record: saved,
    available: async () => true,
    read: async () => file.record,
    async write(next: unknown) {
      file.record = next
    },
  }
  /** Whether the bots' server confirms. */
  const server = { confirms: async (_told: string, _value: unknown): Promise<unknown> => undefined }
  const tell = (what: string) => (value: object | null) => {
    told.push(`${what} ${value ? JSON.stringify(value) : 'none'}`)
    return server.confirms(what, value)
  }

  const client = createPortalClient({
    store: {
      available: () => file.available(),
      read: () => file.read(),
      write: (next) => file.write(next),
    },
    packages: {
      restore: async (grant) => void packages.push(['restore', grant]),
      synchronized: async (now) => void packages.push(['synchronized', now]),
      clear: async () => void packages.push(['clear']),
    },
    runtime: { connection: tell('connection'), policy: tell('policy'), identity: tell('identity') },
    openBrowser: async (url) => void pages.push(url),
    platform: 'linux',
    deviceName: 'Ana’s computer',
    appVersion: '0.1.86',
    async fetch(url, init) {
      const route = `${init.method} ${url.replace(ORIGIN, '')}`
      const by = new Headers(init.headers).get('authorization')
      asked.push(by ? `${route} as ${by.at(-1)}` : route)
      requests.push(init)
      const end = answers[route]
      return unlessCalledOff(end ? end() : Response.json(good[route]?.() ?? {}), init.signal)
    },
    clock,
    onState: (state) => states.push(state),
  })
  return { client, clock, states, asked, requests, pages, told, packages, answers, file, server, session, config }
}

/** The words of states, such as "signed-out removed". */
export const words = (states: readonly PortalState[]) =>
  states.map(({ status, messageCodes = [] }) => [status, ...messageCodes].join(' '))
