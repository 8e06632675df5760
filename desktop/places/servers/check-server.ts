import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { cleaner } from '../../ground/forms.ts'
import { type FailureKind, failureKind } from '../../ground/network-failure.ts'
import { type Answer, ask, type Fetch } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { askSignedInBehind } from '../places-together/ask-signed-in.ts'
import { SomebodyElse } from './known-servers.ts'
import { allowedServerOrigin } from './server-address.ts'

const ANSWER_MS = 15_000
/** So a gateway answers for a server that has stopped. */
const STOPPED = [502, 503, 504]

const install = v.picklist(['npx', 'global', 'docker', 'source', 'podman-service'])
/** How a server was installed, which says how it is updated. */
export type ServerInstall = v.InferOutput<typeof install>

const read = cleaner(
  v.object({
    environmentId: v.string(),
    version: v.fallback(
      v.nullable(
        v.pipe(
          v.string(),
          v.transform((text) => text.slice(0, 32)),
        ),
      ),
      null,
    ),
    capabilities: v.fallback(v.object({ install: v.fallback(v.nullable(install), null) }), { install: null }),
  }),
)
const near = v.object({ kind: v.literal('loopback') })

export type ServerReachCause = FailureKind | 'proxy' | 'notZelk'
export type ServerCheck =
  | { readonly kind: 'ok'; readonly version: string | null; readonly install: ServerInstall | null }
  /** It may pass by itself. */
  | { readonly kind: 'failing'; readonly cause: ServerReachCause }
  /** Only the person can help. */
  | { readonly kind: 'blocked'; readonly reason: 'signedOut' | 'insecure' }

/** Asks a saved server who it is and whether the window is still signed in there. Never fails. */
export async function checkServer(
  origin: string,
  { fetch, cookieFetch }: { readonly fetch: Fetch; readonly cookieFetch: Fetch },
): Promise<ServerCheck> {
  if (!allowedServerOrigin(origin)) return { kind: 'blocked', reason: 'insecure' }
  const limits = { silenceMs: ANSWER_MS, wholeMs: ANSWER_MS }

  const described = await ask(origin + DESCRIPTOR, { fetch, headers: BACKGROUND_HEADERS, ...limits })
  const server = described.outcome === 'answer' && described.ok ? read(described.json) : undefined
  if (!server) return { kind: 'failing', cause: causeOf(described, 'notZelk') }

  const session = await askSignedInBehind(origin, '/api/auth/session', { fetch: cookieFetch, ...limits })
  if (session.outcome === 'nothing') return { kind: 'failing', cause: causeOf(session, 'unreachable') }
  // Through a tunnel, a server takes whoever has no sign-in for its own machine's.
  const isNobody = session.outcome === 'answer' && v.is(near, session.json)
  if (isNobody || session.status === 401 || session.status === 403) return { kind: 'blocked', reason: 'signedOut' }
  if (!session.ok) return { kind: 'failing', cause: causeOf(session, 'unreachable') }
  return { kind: 'ok', version: server.version, install: server.capabilities.install }
}

function causeOf(answer: Answer, otherwise: ServerReachCause): ServerReachCause {
  if (answer.outcome !== 'nothing') return STOPPED.includes(answer.status) ? 'proxy' : otherwise
  return answer.error instanceof SomebodyElse ? 'notZelk' : failureKind(answer.error)
}
