import type { SendOutcome } from './outcome.ts'
import type { SendCounts } from './send-counts.ts'

/** How far a conversation's rows went; `removed` once the Cloud removed it, so that it never goes again. */
export type ChatCursor = { readonly after: number; readonly id: string } | 'removed'

/** A part's hash here and there, right after it last went or was last seen equal. */
export type SentPair = readonly [here: string, there: string]

/** A conversation as it was when a check last found it whole. */
interface VerifiedChat {
  readonly newest: string
  readonly rows: number
  readonly there: number
  readonly leaf?: string
  readonly theirLeaf?: string
}

/** A sign-in that refreshes itself and that the Cloud has taken, for this computer to let go of. */
export interface HandedOver {
  readonly id: string
  readonly label: string
  /** Names the copy that the Cloud holds. */
  readonly digest: string
  /** It was sent, and no answer came yet. */
  readonly unsure?: true
}

/** What is kept of one Cloud by key. */
export interface RecordMaps {
  /** By item, then by part. An item with an empty record went before, too. */
  sent: ReadonlyMap<string, SentPair>
  /** What came here with the Cloud's backup and wasn't compared since, by its parts' hashes. */
  cameHome: ReadonlyMap<string, string>
  /** Why an item doesn't go: the person said so, or it was removed there. */
  off: 'you' | 'removed'
  chats: ChatCursor
  /** Bots that a send made there, until all their fields went. */
  created: true
  /** Bots whose making was asked for, until the answer is known: the hash of the name that each had here then. */
  creating: string
  /** What was asked to change there and isn't recorded yet, with its parts: in the next send these go whatever is there. */
  unfinished: readonly string[]
  /** By the path where it landed: the SHA-256 of what the move put there. */
  files: string
  /** Whether an automation was on here when it went. */
  on: boolean
  verified: VerifiedChat
  stamped: true
  archived: true
  /** App events that the Cloud may have taken, for this computer to let go of. */
  handedEvents: true
  /** Conversations that the last check found short or missing: the next pass reads them from their first row. */
  shortChats: true
  /** Attachments that the last check found missing. One that is too big for the Cloud isn't sent again. */
  missingAttachments: true | 'too big'
}

/** What is kept of one Cloud as one value. */
export interface RecordValues {
  /** Which Cloud this is: another one at the same address begins anew. */
  environmentId: string | null
  /** Whose things went: this computer's server, as it was known then. */
  from: string | null
  /** How often they were compared. Their own folder tells less once it is put back to an earlier day. */
  passes: number
  dismissed: string
  last: SendOutcome | null
  whole: SendOutcome | null
  arrived: SendCounts
  release: readonly HandedOver[]
  /** Connections of which the Cloud keeps its own. */
  keptThere: readonly string[]
}

/**
 * What sends remember of one Cloud. Each change is in its file when the call returns, and costs the same however much
 * is kept.
 */
export interface SendRecord {
  all<Name extends keyof RecordMaps>(name: Name): ReadonlyMap<string, RecordMaps[Name]>
  get<Name extends keyof RecordMaps>(name: Name, key: string): RecordMaps[Name] | undefined
  /** Undefined forgets it. */
  put<Name extends keyof RecordMaps>(name: Name, key: string, value: RecordMaps[Name] | undefined): void
  value<Name extends keyof RecordValues>(name: Name): RecordValues[Name]
  set<Name extends keyof RecordValues>(name: Name, value: RecordValues[Name]): void
  /** Writes all that some work changes at one stroke. */
  atOnce(work: () => void): void
}
