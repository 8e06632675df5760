import * as v from 'valibot'
import { type FailureKind, failureKind } from '../../ground/network-failure.ts'
import { type Fetch, readJson, send } from '../../ground/requests.ts'
import { cleanName, hostOf } from '../../ground/saved-places/cleaning.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'

/** The desktop app on another computer says so to whoever isn't a phone that it knows. */
const DESKTOP_APP_REFUSAL = 'pair this device from Remote access settings'
const REFUSAL_MAX_BYTES = 4_096

const refusal = v.object({ error: v.pipe(v.string(), v.startsWith(DESKTOP_APP_REFUSAL)) })
const description = v.object({
  environmentId: v.pipe(v.string(), v.nonEmpty()),
  label: v.optional(v.unknown()),
  version: v.fallback(v.nullable(v.string()), null),
})

interface ServerDescription {
  readonly environmentId: string
  /** Its address when it has no name. */
  readonly label: string
  readonly version: string | null
}
export type NoServer = FailureKind | 'desktopApp' | 'notZelk'

/** Learns who answers at an address, or why no server does. */
export async function readDescriptor(
  origin: string,
  { fetch, signal }: { fetch: Fetch; signal: AbortSignal },
): Promise<ServerDescription | NoServer> {
  let response: Response
  let read: Awaited<ReturnType<typeof readJson>>
  try {
    response = await send(origin + DESCRIPTOR, { fetch, signal })
    read = await readJson(response, response.status === 401 ? REFUSAL_MAX_BYTES : undefined)
  } catch (error) {
    return failureKind(error)
  }
  const answer = typeof read === 'string' ? undefined : read.json
  if (response.status === 401) return v.is(refusal, answer) ? 'desktopApp' : 'notZelk'
  const server = v.safeParse(description, answer)
  if (!response.ok || !server.success) return 'notZelk'
  const { environmentId, label, version } = server.output
  return { environmentId, label: cleanName(label, hostOf(origin)), version: version?.slice(0, 32) ?? null }
}
