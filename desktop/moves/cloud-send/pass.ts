import type { CallOptions, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { PrivateAnswer, PrivateQuestion } from '../../this-computer/server-child/private-ask.ts'
import type { PlanRow, SendItem, SendKind } from './kinds.ts'
import type { SendResult } from './outcome.ts'
import type { SendRecord } from './send-record.ts'

/** The server whose things go, asked by its own list of routes and nothing else. */
export interface SendSource {
  /** Fails unless it is answered well. */
  json(route: string, options?: CallOptions): Promise<unknown>
  /** Nothing where there is no such file. Fails while nobody can tell. */
  bytes(route: string): Promise<Uint8Array | undefined>
  remove(route: string): Promise<{ readonly ok: boolean; readonly status: number }>
  /** Asks for one secret over the server's private port. Nothing of the answer may be kept or logged. */
  secret(what: PrivateQuestion): Promise<PrivateAnswer>
}

/** One bot on its way into a team. */
export interface TeamMove {
  readonly bot: string
  /** What the team calls it. */
  readonly name: string
  /** Whose it was. */
  readonly label: string
}

/** A bot as its server lists it. */
export interface SourceBot {
  readonly id: string
  readonly name: string
  readonly [field: string]: unknown
}

/** One pass of a send, as the carriers of all kinds see it. */
export interface Pass {
  readonly source: SendSource
  /** The target, signed in for this pass. */
  readonly session: OwnerSession
  readonly record: SendRecord
  readonly result: SendResult
  /** Whatever the source holds goes, not only what the person sends. */
  readonly move: boolean
  /** The person's own: everything of theirs may go along, which a bot into a team never takes. */
  readonly ownMove: boolean
  /** The source has stopped: what only one side may hold is handed over now. */
  readonly final: boolean
  /** The bots' files go, too. Without them, a pass only tops up what is there. */
  readonly files: boolean
  readonly team?: TeamMove
  /** One of many in a minute: what couldn't go before isn't tried again. */
  readonly isBrief?: true
  /** What bots remember that the target has taken, by its hash: in one pass after the other, years of it would go anew. */
  readonly remembered?: Map<string, string>
  /** Names this side beside a thing of the same name there. */
  readonly computer: string | null
  /** Both sides' items at the start, by key. */
  readonly here: ReadonlyMap<string, SendItem>
  readonly there: ReadonlyMap<string, SendItem>
  readonly planned: ReadonlyMap<string, PlanRow>
  /** Ids of the bots that the target has by now. */
  readonly botsThere: ReadonlySet<string>
  /** The source's bots by id, read once. */
  bots(): Promise<ReadonlyMap<string, SourceBot>>
  /** Those of them that the target has by now. */
  movedBots(): Promise<readonly SourceBot[]>
  /** Adds the one bot of a team's move to a route that lists more. */
  scoped(route: string): string
  /** Right before the first request that changes this item there: these parts of it, or all. */
  begin(key: string, parts?: readonly string[]): void
  /** A new bot is asked for; the target made it. */
  making(key: string): void
  made(key: string): void
  /**
   * It went. Given parts, only those did; with `again`, some of a new bot's parts must still go; with `wait`, the item
   * stays unfinished, since something that it belongs to is still to come.
   */
  done(key: string, how?: { parts?: readonly string[]; again?: boolean; wait?: boolean }): void
  /** Nothing ends the count. */
  progress(done?: number, total?: number): void
  readonly t: NativeText
}

/** Takes one row of the plan across, or fails with one sentence for the person. */
export type Carry = (pass: Pass, row: PlanRow) => Promise<void>

/** Everything that takes something across. What the others fail with is one failure of the send's. */
export interface Carriers {
  readonly rows: Readonly<Record<SendKind, Carry>>
  /** Apps and keys go before anything is planned, so that bots find them there. Answers what this computer is called. */
  connections(pass: PassBefore): Promise<string | null>
  memory(pass: Pass): Promise<void>
  files(pass: Pass): Promise<void>
  chats(pass: Pass): Promise<void>
  conversationSettings(pass: Pass): Promise<void>
  /** How many conversations have still to go. */
  chatsWaiting(sides: ChatSides): Promise<number>
}
/** What tells which conversations go. */
export type ChatSides = Pick<Pass, 'source' | 'record' | 'botsThere' | 'move' | 'scoped'>
export type PassBefore = Pick<Pass, 'source' | 'session' | 'record' | 'result' | 'final' | 'files' | 'progress' | 't'>
