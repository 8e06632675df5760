import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch, Sending } from '../../ground/requests.ts'
import type { Step } from '../../ground/steps.ts'
import type { Circle } from '../rail/circle.ts'
import type { BotClicks, ListedBots, ShownPlace } from './clicks.ts'
import type { CommandsBetween, LentCommands } from './command-switches.ts'
import type { BotHome, ChatSessions, OwnServers, ServerKey } from './listed-bots.ts'
import type { TogetherFile } from './together-file.ts'

/** My Cloud and its account, as the app knows them now. */
export interface CloudNow {
  readonly origin: string | undefined
  /** The id of the account that is signed in. */
  readonly account: string | undefined
  readonly asleep: boolean
  /** It was started, and answers in a moment. */
  readonly waking?: boolean
}

/** How this computer's bots are linked with those of a server, in words that the page knows. */
export interface PlaceLink {
  readonly link: string | null
  readonly cloud?: string
}

/** What the reader of the person's own servers needs of the list that they join. */
interface ServersInList {
  readonly account: () => string | undefined
  readonly switchedOn: () => boolean
  /** Whether the person turned this server off in the list. */
  readonly placeOff: (key: ServerKey) => boolean
  /** What a page draws of them is another. */
  readonly changed: () => void
}

/** Everything that the one list of bots touches. */
export interface TogetherFacts {
  readonly file: TogetherFile
  readonly cloud: () => CloudNow
  /** The workspace of this computer's own that joins My Cloud, by a key that changes with it. */
  readonly computer: () => string | undefined
  /** Asks the hosted service how My Cloud is. False when it didn't answer just now. */
  readonly powerChecked: () => Promise<boolean>
  /** Asks this computer's server as its owner. */
  readonly local: (route: string, init: Partial<Sending>) => Promise<Response>
  /** With the window's own sign-in. */
  readonly cloudFetch: Fetch
  /** Whether My Cloud answered that it is going to sleep, which is then known everywhere. */
  readonly fallsAsleep: (answer: Response) => boolean

  /** The place on screen; none while the window's page loads. */
  readonly shown: () => ShownPlace | undefined
  /** Whether the person is using the window. */
  readonly focused: () => boolean
  /** The rail's. */
  readonly circles: () => readonly Circle[]
  /** The id of My Cloud's. */
  readonly cloudCircle: () => string | undefined

  readonly servers: (list: ServersInList) => OwnServers
  /** Bots of other places that are open on this computer's page. */
  readonly sessions: (servers: OwnServers) => ChatSessions
  readonly clicks: (listed: ListedBots) => BotClicks
  readonly links: {
    /** How the bots of one place are addressed from the other. Nothing while they aren't linked. */
    addressing(home: BotHome): ((botId: string) => string) | undefined
    place(key: ServerKey, environmentId: string): PlaceLink | undefined
    /** Missing while not every place works together. */
    commands(): CommandsBetween | undefined
  }
  readonly lending: {
    /** Missing where commands can't be lent. */
    commands(): LentCommands | undefined
    /** Lets the person's Clouds run commands here: what they turned on has just said so. Never fails. */
    turnedOn(): void
  }

  /** Who hears of every change, in order. */
  readonly afterChange: readonly Step[]
  /** Who hears only when the switch, the places that can be used, or whose they are, have changed. */
  readonly afterJoining: readonly Step[]
  readonly clock: Clock
  /** The time of day. */
  readonly today: () => number
  /** How long after the start My Cloud is left alone. */
  readonly startQuietMs?: number
  readonly log: Log
}
