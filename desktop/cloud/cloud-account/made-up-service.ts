import { createMadeUpClock, unlessCalledOff } from '../../../test/support/made-up-clock.ts'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { createCloudAccountClient } from './cloud-account.ts'
import { cloudTarget } from './cloud-target.ts'

const { origin } = cloudTarget({})
export const DAY_MS = 86_400_000
export const token = `${TOKEN_PREFIXES.device}${'t'.repeat(43)}`
const page = () => new Response('<!doctype html>Checking your browser', { status: 403 })
const refusal =
  (status: number, error: string, more: object = {}) =>
  () =>
    Response.json({ error, ...more }, { status })
/** How requests can end, other than well. */
export const ends = { page, refusal, nothing: () => Promise.reject(new TypeError('fetch failed')) }
type End = () => Response | Promise<Response>

/** One account's client with a made-up service, clock, browser and file around it. */
export function createMadeUpAccount({ saved = null as unknown, attended = false } = {}) {
  const clock = createMadeUpClock()
  const states: CloudAccountState[] = []
  const asked: string[] = []
  const pages: string[] = []
  const lines: string[] = []
  /** What the service answers, by route. A route without an answer of its own is answered well. */
  const answers: Record<string, End | undefined> = {}
  const file = {
    record: saved,
    read: async () => file.record,
    async write(next: unknown) {
      file.record = next
    },
  }
  const store = { read: () => file.read(), write: (next: unknown) => file.write(next) }
  const who = { device: { id: 'd1' }, account: { id: 'a1', email: 'ana@example.com' } }
  const identity = { cloudContractVersion: 1, expiresAt: 30 * DAY_MS, ...who }
  const session = {
    ...identity,
    entitlement: { plan: 'free', status: 'inactive', expiresAt: null, version: 0 } as object,
  }
  const good: Record<string, () => object> = {
    'POST authorize': () => ({
      cloudContractVersion: 1,
      deviceCode: 'd'.repeat(43),
      userCode: 'ABCDE-FGH23',
      verificationUriComplete: `${origin}/cloud/desktop?code=ABCDE-FGH23`,
      expiresIn: 900,
      interval: 5,
    }),
    'POST token': () => ({ ...identity, accessToken: token }),
    'GET session': () => session,
    'DELETE session': () => ({}),
  }

  async function fetch(url: string, { method, headers, signal }: RequestInit) {
    const route = `${method} ${url.replace(`${origin}/api/cloud/desktop/`, '')}`
    asked.push(new Headers(headers).has('authorization') ? `${route} (signed)` : route)
    const end = answers[route]
    return unlessCalledOff(end ? end() : Response.json(good[route]?.()), signal)
  }

  const account = createCloudAccountClient({
    store,
    openBrowser: async (url) => void pages.push(url),
    platform: 'linux',
    deviceName: 'Ana’s computer',
    appVersion: '1.2.3',
    origin,
    env: {},
    fetch,
    clock,
    random: () => 0.5,
    attended: () => attended,
    onState: (state) => states.push(state),
    t: englishText.t,
    log: (line) => lines.push(line),
  })
  return { account, clock, states, asked, pages, lines, answers, file, session, grant: { origin, token, ...identity } }
}

/** The words of states, such as "signed-out restoring". */
export const told = (states: readonly CloudAccountState[]) =>
  states.map(({ status, message }) => (message ? `${status} ${message}` : status))
