import { placeKey } from '../../ground/place-key.ts'
import type { ReadyAi } from './ready-ais.ts'

/** This computer, and My Cloud. */
export type BotHome = 'computer' | 'cloud'

/** A server of the person's own is `s` and its eight digits. No key ever holds an address. */
export type ServerKey = `s${string}`
export type PlaceKey = BotHome | ServerKey

export const serverKey = (environmentId: string): ServerKey => `s${placeKey(environmentId)}`
export const isServerKey = (value: unknown): value is ServerKey =>
  typeof value === 'string' && /^s[0-9a-f]{8}$/.test(value)

/** One bot of another place, as a page may see it: its name, its look, its state and the start of what was said last. */
export interface PlaceBotRow {
  readonly home: PlaceKey
  readonly id: string
  readonly threadId: string
  readonly name: string
  readonly title?: string
  /** The title of its open conversation: the row's second line where no preview came. */
  readonly chat?: string
  readonly section?: string
  readonly color?: string
  readonly mascotBody?: string
  readonly mascotFaceColor?: string
  readonly mascotBodyColor?: string
  readonly mascotMaterial?: string
  readonly chief?: true
  readonly preview?: string
  readonly waiting?: true
  readonly working?: true
  readonly unread?: true
  readonly lastAt?: number
  /** Its address over the link between the two places. Added whenever a row is handed out, never kept. */
  readonly address?: string
}

/** A place's answer about its bots, read the same way for every place. */
export interface BotsOfPlace {
  readonly bots: readonly PlaceBotRow[]
  readonly sections: readonly string[]
  /** Its page makes a new bot when another place of the person's asks. */
  readonly newBot: boolean
}

/** What one of the two places gave last. Replaced whole. */
export interface PlaceList {
  /** All but `signin` keep the bots of the last good answer. */
  readonly state: 'ready' | 'asleep' | 'offline' | 'signin'
  readonly bots: readonly PlaceBotRow[]
  readonly sections: readonly string[]
  readonly newBot?: boolean | undefined
  readonly ais?: readonly ReadyAi[] | undefined
  /** When its AIs were last asked for, whatever came of it. */
  readonly aisAt?: number | undefined
  readonly readAt: number
  /** The time of day at which it last gave its bots. */
  readonly seenAt?: number | undefined
}
export type ServerState = 'ready' | 'reconnecting' | 'signed-out' | 'outdated' | 'offline'

/** A server or home computer that has proved to be the person's alone. */
export interface OwnServer extends BotsOfPlace {
  readonly key: ServerKey
  readonly kind: 'own-server' | 'home-computer'
  readonly name: string
  readonly environmentId: string
  readonly state: ServerState
  readonly lastSeenAt: number | null
  readonly off?: true
  readonly home?: true
}

/** The saved entry behind a listed server. For the main process alone: it holds the address. */
export interface ServerBehind {
  readonly id: string
  readonly origin: string
  readonly name: string
  readonly environmentId: string
  readonly state: ServerState
  /** Whether requests get there now: through a tunnel that is down, they would reach whoever listens in its place. */
  reachable(): boolean
}

/** The reader of the person's own servers, as the one list and what hangs on it use it. */
export interface OwnServers {
  on(): boolean
  look(): void
  /** Asks a listed server at once, whatever becomes of the others. */
  again(key: ServerKey): Promise<void>
  places(): readonly OwnServer[] | null
  /** Every saved server was asked since the list was last forgotten: one that isn't listed now isn't the person's. */
  isRead(): boolean
  place(key: string): ServerBehind | null
  /** One that has proved to be the person's, also while the account in use has no list. */
  proved(environmentId: string): Omit<ServerBehind, 'state'> | null
  row(key: string, botId: string): PlaceBotRow | null
  knows(key: string): boolean
  /** Who proved to be the person's at a saved entry, by its id. */
  pin(entryId: string): string | undefined
  /** The person has let in whoever answers there now, such as a server that was set up anew. */
  letIn(entryId: string, environmentId: string): void
  /** The person turned that server off, or forgot it. True whatever runs or answers now. */
  isDropped(environmentId: string): boolean
  switchedOff(): void
  forget(): void
  close(): void
  settled(): Promise<void>
}

export type ChatPlace = 'cloud' | ServerKey

/** Sessions through which this computer's server forwards conversations with bots of other places. */
export interface ChatSessions {
  /** Readies the session for a click, at My Cloud without a place. `fresh` when the place refused the one before. */
  ensure(options?: { fresh?: boolean; place?: ChatPlace }): Promise<{ readonly ok: boolean }>
  /** Without a place: all of them. Settles once their places have been told, for a quit that waits for it. */
  close(place?: ChatPlace): unknown
  /** Lets go of sessions at servers that changed since, and ends there what couldn't be ended before. */
  reconcile(): unknown
  /** Another program has that address: it never hears of the sessions there, not even that they are over. */
  drop(origin: string): void
}
