import * as v from 'valibot'
import type { CloudAnswer } from '../../../../cloud/sessions/owner-session.ts'
import { isRecord } from '../../../../ground/forms.ts'
import { CloudSendError, isFinal, refusedError } from '../../outcome.ts'
import type { PassBefore, SendSource } from '../../pass.ts'
import type { Connection, ConnectionList } from './listing.ts'

export const NEEDS_UPDATE =
  "My Cloud needs an update before it can take this computer's apps and keys. It updates by itself."

/** A pass while it takes the apps and keys across. */
export interface Moving extends PassBefore {
  readonly computer: ConnectionList['computer']
  /** What the Cloud has, as it last said. */
  readonly there: () => ConnectionList
}

/** What became of one connection at the Cloud. */
export interface Arrival {
  /** It is there now. */
  readonly moved?: boolean
  /** It is there, and goes on running where it needs to: on this computer, say. */
  readonly elsewhere?: {
    /** The program that the Cloud lacks. */
    readonly needs?: string | undefined
    readonly off: boolean
  }
  /** The Cloud keeps its own. */
  readonly kept?: boolean
  /** It is saved there, and not used as long as the Cloud has credit of its own. */
  readonly held?: boolean
  /** Something of it didn't go. */
  readonly failed?: unknown
}
export type CarryConnection = (moving: Moving, connection: Connection) => Promise<Arrival>

/** By the kind of connection. */
interface Secrets {
  readonly config?: unknown
  readonly mcp?: unknown
  readonly email?: unknown
  readonly composio?: unknown
  /** Names this copy of its sign-in. */
  readonly digest: string | undefined
}

/** Asks this computer's server for a connection with its secrets. They go on to the Cloud, and nowhere else. */
export async function readConnection(
  source: SendSource,
  { id, label }: Pick<Connection, 'id' | 'label'>,
): Promise<Secrets> {
  const { connection, digest } = await source.secret({ kind: 'connection', id }).catch(() => unread(label))
  if (!isRecord(connection)) return unread(label)
  return { ...connection, digest: v.is(DIGEST, digest) ? digest : undefined }
}

export function unread(what: string): never {
  throw new CloudSendError('local', `${what} could not be read on this computer.`)
}
const DIGEST = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))

/** What a Cloud said no to. The rules of its workspace answer 403 and say why, which other parts of a send don't expect. */
export const notTaken = (answer: CloudAnswer, fallback: string) =>
  refusedError('refused', answer.status === 403 ? { ...answer, status: 400 } : answer, fallback, {
    final: isFinal(answer),
  })
