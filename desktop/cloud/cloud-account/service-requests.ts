import { realClock } from '../../ground/clock.ts'
import { ask, type Fetch } from '../../ground/requests.ts'

const LIMIT_MS = 20_000
/** A date names the second that has begun. */
const DATE_MS = 999

/** The service's refusal, or a page of somebody in between, whatever its status. */
export class CloudRequestFailure extends Error {
  readonly status: number
  /** Not the service's own word. */
  readonly opaque: boolean
  /** The service's word for the refusal. */
  readonly code: unknown
  /** Seconds between two polls of a sign-in. */
  readonly interval: unknown
  /** Why no further Cloud or organization can be added. */
  readonly blocked: unknown
  readonly checkoutUrl: string | undefined
  /** Seconds to wait before anything else is asked. */
  readonly retryAfter: number | undefined

  constructor(status: number, answer?: unknown, { message = 'Cloud request failed.', retryAfter }: FailureMore = {}) {
    super(message)
    const { error, interval, addBlocked, checkoutUrl } = Object(answer)
    this.status = status
    this.opaque = answer === undefined
    this.code = error
    this.interval = interval
    this.blocked = addBlocked
    this.checkoutUrl = typeof checkoutUrl === 'string' ? checkoutUrl : undefined
    this.retryAfter = retryAfter
  }
}
interface FailureMore {
  readonly message?: string
  readonly retryAfter?: number | undefined
}

export interface CloudRequest {
  readonly method?: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  readonly body?: unknown
  /** The device's, for what is asked in the account's name. */
  readonly token?: string | undefined
  readonly signal?: AbortSignal | undefined
  /** For routes outside of the desktop's own. */
  readonly path?: string
  readonly timeoutMs?: number
}
export type AskService = (route: string, request?: CloudRequest) => Promise<unknown>

/**
 * The one way to the hosted service. `ask` answers its JSON; it fails with its refusal, or with why nothing came. `ahead`
 * says how far this computer's clock is ahead of the service's, by whose time its codes last.
 */
export function createServiceRequests({
  origin,
  appVersion,
  fetch,
  now,
}: {
  origin: string
  appVersion: string
  fetch: Fetch
  now: () => number
}): { readonly ask: AskService; readonly ahead: () => number } {
  const version = /^[A-Za-z0-9][A-Za-z0-9.+-]{0,39}$/.test(appVersion) ? { 'x-marlzelk-version': appVersion } : {}

  /** When the service last answered, by its time and by a clock that nobody sets in between. */
  let told: { readonly date: number; readonly at: number } | undefined

  const askService: AskService = async (
    route,
    { method = 'GET', body, token, signal, path, timeoutMs = LIMIT_MS } = {},
  ) => {
    const answer = await ask(origin + (path ?? `/api/cloud/desktop/${route}`), {
      fetch,
      method,
      json: body,
      headers: token ? { authorization: `Bearer ${token}`, ...version } : {},
      silenceMs: timeoutMs,
      wholeMs: timeoutMs,
      ...(signal && { signal }),
    })
    if (answer.outcome === 'nothing') throw answer.error
    const { ok, status, headers } = answer
    const date = Date.parse(headers.get('date') ?? '')
    if (answer.outcome === 'answer' && Number.isFinite(date)) told = { date: date + DATE_MS, at: realClock.now() }
    if (answer.outcome === 'answer' && ok) return answer.json
    if (answer.outcome === 'in-between' && answer.why === 'too large') throw new Error('Cloud response too large.')
    if (ok) throw new Error('Invalid Cloud response.')
    const retryAfter = retryAfterSeconds(headers, now())
    throw new CloudRequestFailure(status, answer.outcome === 'answer' ? answer.json : undefined, { retryAfter })
  }
  return { ask: askService, ahead: () => (told ? now() - told.date - (realClock.now() - told.at) : 0) }
}

/** The service's own word that this sign-in has ended. A page from somewhere in between never says so. */
export const signInEnded = (error: unknown): boolean =>
  error instanceof CloudRequestFailure && [401, 403].includes(error.status) && error.code === 'invalid_token'

function retryAfterSeconds(headers: Pick<Headers, 'get'>, now: number): number | undefined {
  const value = headers.get('retry-after')?.trim()
  if (!value) return undefined
  if (/^\d{1,7}$/.test(value)) return Number(value)
  const seconds = Math.ceil((Date.parse(value) - now) / 1000)
  return Number.isFinite(seconds) ? Math.max(0, seconds) : undefined
}

/** How a failure is logged: by its kind alone, never with an address, an e-mail, a code or a token. */
export function failureKind(error: unknown): string {
  if (error instanceof CloudRequestFailure) {
    const { status, opaque, code } = error
    if (opaque) return `HTTP ${status} (not the Admin's own answer)`
    return typeof code === 'string' && /^[a-z_]{1,40}$/.test(code) ? `HTTP ${status} ${code}` : `HTTP ${status}`
  }
  const { cause, code, name } = Object(error)
  const names = [cause?.code, code, cause?.name, name]
  return names.find((word) => typeof word === 'string' && /^[A-Za-z_]{1,60}$/.test(word)) ?? 'error'
}
