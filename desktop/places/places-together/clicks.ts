import type { BotHome, ChatSessions, OwnServers, PlaceList, ServerKey } from './listed-bots.ts'
import type { ReadyAi } from './ready-ais.ts'

/** The place that the window shows; `waking` for the screen behind which My Cloud wakes. */
export type ShownPlace = BotHome | 'waking' | 'other'

/** Where a page's other bots live. */
export const otherHome = (asking: BotHome): BotHome => (asking === 'cloud' ? 'computer' : 'cloud')

/** How a page's other place is, as the person sees it. */
export type OtherState = 'loading' | 'ready' | 'asleep' | 'waking' | 'offline' | 'signin'

/** What the button for a new bot shows of the other place. */
interface NewBotChoice {
  readonly home: BotHome
  readonly state: OtherState
  readonly ais: readonly ReadyAi[] | null
}

/** What a click works with. Every operation runs once the list was brought to the account, Cloud and workspace of now. */
export interface ListedBots {
  /** Whether the places are used together now. */
  active(): boolean
  /** What a place gave last. A page's word for a bot counts only when the bot is in there. */
  list(home: BotHome): PlaceList | undefined
  /** The place as the person sees it. */
  stateOf(home: BotHome): OtherState
  /** Reads a place with the AIs that are ready there, unless they are known. */
  withAis(home: BotHome): Promise<void>
  readonly servers: OwnServers
  readonly sessions: ChatSessions
  /** What a page shows is another: a place is waking, say. */
  changed(): void
}

/** What a click on a bot of another place does. Without a place's key it means the page's other place. */
export interface BotClicks {
  /** A click waits for its place to open. */
  waiting(): boolean
  /** My Cloud is being opened, or a session there for one of its bots. */
  opensCloud(): boolean
  /** Forgets every click: the lists that they came from are gone. */
  drop(): void

  open(asking: BotHome, botId: string, place?: ServerKey): boolean
  openInPlace(
    asking: BotHome,
    botId: string,
    /** The place as the page named it: it may be none that is listed. */
    options: { readonly fresh: boolean; readonly place?: string | undefined },
  ): Promise<{ readonly ok: boolean }>
  newBotChoice(asking: BotHome): Promise<NewBotChoice | null>
  newBot(asking: BotHome, place?: ServerKey): unknown
  /** For a saved server, by the id of its entry. */
  newBotInPlace(asking: BotHome, entryId: string): Promise<{ readonly place: ServerKey } | null>
  newBotHeard(): void
}
