import { ask, type Fetch, readBytes, send } from '../../ground/requests.ts'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'

const LIMIT_MS = 20_000
const ANSWER_MAX_BYTES = 512 * 2 ** 10
const REFUSAL_MAX_BYTES = 16 * 2 ** 10

/** The portal's own word that it won't. Whatever isn't JSON is somebody else's, and counts as no answer. */
export class PortalRefusal extends Error {
  readonly status: number
  readonly code: string
  /** What the portal calls the state that it is in, if it is in one. */
  readonly apiCode: string | undefined
  /** Seconds between two polls of a sign-in. */
  readonly interval: unknown
  /** Seconds until it wants to be asked again. */
  readonly retryAfter: number | undefined

  constructor(status: number, answer: unknown, retryAfter?: number) {
    super('The Admin portal could not complete this request.')
    const { error, code, interval } = Object(answer)
    this.status = status
    this.code = typeof error === 'string' ? error : 'request_failed'
    this.apiCode = typeof code === 'string' ? code : undefined
    this.interval = interval
    this.retryAfter = retryAfter
  }
}

/** Whether the organization's own access ended, for now. It says nothing about this computer's sign-in. */
export const organizationEnded = (error: unknown): boolean =>
  error instanceof PortalRefusal && error.status === 503 && error.apiCode === ORGANIZATION_ENDED

interface PortalRequest {
  readonly method?: string | undefined
  readonly body?: unknown
  readonly token?: string
  readonly signal?: AbortSignal
}
interface PortalBytesRequest extends PortalRequest {
  readonly token: string
  readonly maxBytes: number
  readonly timeoutMs: number
}

/** The way to portals. No redirect is followed, and no cookie goes along. */
export function createPortalRequests(fetch: Fetch) {
  const sending = ({ method = 'GET', token, signal }: PortalRequest) => ({
    fetch,
    method,
    headers: token ? { authorization: `Bearer ${token}` } : {},
    ...(signal && { signal }),
  })

  return {
    /** Answers the portal's JSON. Fails with its refusal, or with why nothing came from it. */
    async json(origin: string, route: string, request: PortalRequest = {}): Promise<unknown> {
      const answer = await ask(origin + route, {
        ...sending(request),
        json: request.body,
        wholeMs: LIMIT_MS,
        maxBytes: ANSWER_MAX_BYTES,
      })
      if (answer.outcome === 'nothing') throw answer.error
      if (answer.outcome === 'answer' && answer.ok) return answer.json
      if (answer.outcome === 'answer') throw new PortalRefusal(answer.status, answer.json)
      if (answer.why === 'too large') throw new Error('Company response is too large.')
      throw new Error('The Admin portal returned an invalid response.')
    },

    /** Answers bytes, which whoever asked checks. */
    async bytes(origin: string, route: string, request: PortalBytesRequest): Promise<Uint8Array> {
      const { body, maxBytes, timeoutMs } = request
      const answer = await send(origin + route, { ...sending(request), json: body, wholeMs: timeoutMs })
      const bytes = await readBytes(answer, answer.ok ? maxBytes : Math.min(maxBytes, REFUSAL_MAX_BYTES))
      if (!answer.ok) {
        const after = Number(answer.headers.get('retry-after') ?? Number.NaN)
        throw new PortalRefusal(answer.status, jsonIn(bytes), after >= 0 && after < Infinity ? after : undefined)
      }
      if (!bytes) throw new Error('The organization library response is too large.')
      return bytes
    },
  }
}
export type PortalRequests = ReturnType<typeof createPortalRequests>

function jsonIn(bytes: Uint8Array | undefined): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes))
  } catch {
    return undefined
  }
}
