import * as v from 'valibot'
import { cleanName, hostOf } from '../../ground/saved-places/cleaning.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { type FailureKind, failureKind } from './network-failure.ts'

/** The desktop app on another computer says so to whoever isn't a phone that it knows. */
const DESKTOP_APP_REFUSAL = 'pair this device from Remote access settings'
const REFUSAL_MAX_BYTES = 4_096
const DESCRIPTOR_MAX_BYTES = 65_536

const refusal = v.object({ error: v.pipe(v.string(), v.startsWith(DESKTOP_APP_REFUSAL)) })
const description = v.object({
  environmentId: v.pipe(v.string(), v.nonEmpty()),
  label: v.optional(v.unknown()),
  version: v.fallback(v.nullable(v.string()), null),
})

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

export interface ServerDescription {
  readonly environmentId: string
  /** Its address when it has no name. */
  readonly label: string
  readonly version: string | null
}
export type NoServer = FailureKind | 'desktopApp' | 'notZelk'

/** Asks a server itself, past every cache, for an answer in JSON. */
export const askServer = (fetch: Fetch, url: string, init: RequestInit) =>
  fetch(url, { ...init, cache: 'no-store', headers: { accept: 'application/json' } })

/** Learns who answers at an address, or why no server does. */
export async function readDescriptor(
  origin: string,
  { fetch, signal }: { fetch: Fetch; signal: AbortSignal },
): Promise<ServerDescription | NoServer> {
  let response: Response
  try {
    response = await askServer(fetch, origin + DESCRIPTOR, { credentials: 'omit', redirect: 'error', signal })
  } catch (error) {
    return failureKind(error)
  }
  const refused = response.status === 401
  if (!response.ok && !refused) {
    drop(response.body)
    return 'notZelk'
  }
  const answer = await smallJson(response, refused ? REFUSAL_MAX_BYTES : DESCRIPTOR_MAX_BYTES)
  if (refused) return v.is(refusal, answer) ? 'desktopApp' : 'notZelk'
  const server = v.safeParse(description, answer)
  if (!server.success) return 'notZelk'
  const { environmentId, label, version } = server.output
  return { environmentId, label: cleanName(label, hostOf(origin)), version: version?.slice(0, 32) ?? null }
}

/** Nothing for a body that is no JSON or too long. Whoever answers at an address can send without end. */
async function smallJson({ headers, body }: Response, maxBytes: number): Promise<unknown> {
  if (!body) return undefined
  if (Number(headers.get('content-length')) > maxBytes) return drop(body)

  const reader = body.getReader()
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      chunks.push(part.value)
      size += part.value.byteLength
      if (size > maxBytes) return drop(reader)
    }
    return JSON.parse(Buffer.concat(chunks).toString())
  } catch {
    return undefined
  }
}

/** Not waited for: cancelling may never settle. */
function drop(stream: { cancel(): Promise<void> } | null): void {
  stream?.cancel().catch(() => {})
}
