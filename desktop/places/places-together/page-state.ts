import type { ArrangedBot } from './arrangement.ts'
import { type BotClicks, type OtherState, otherHome } from './clicks.ts'
import type { CommandSwitches } from './command-switches.ts'
import { homeOf } from './joined-workspace.ts'
import type { BotHome, OwnServer, OwnServers, PlaceBotRow, PlaceKey } from './listed-bots.ts'
import type { PlaceLists } from './place-lists.ts'
import type { RailAside } from './rail-aside.ts'
import type { PlaceLink, TogetherFacts } from './together-facts.ts'
import type { TogetherSwitch } from './together-switch.ts'

/** What a page is told of the bots that live elsewhere. */
interface PlacesTogetherState {
  readonly v: 1
  /** There is a My Cloud, and a workspace here that joins it. */
  readonly available: boolean
  readonly on: boolean
  readonly here: BotHome
  /** Where the person's home is: its bots are drawn first. */
  readonly home?: BotHome
  readonly other: OtherPlace | null
  readonly arranged?: readonly ArrangedBot[]
  /** Whether the person's own Clouds may run commands here. */
  readonly commands?: boolean
  /** The person is still to hear that the switch is on. */
  readonly notice?: true
  /** With the notice: a workspace of this computer's now starts with the app. */
  readonly profileHome?: true
  readonly places?: readonly OwnPlace[]
  readonly railAside?: true
}

interface OtherPlace {
  readonly home: BotHome
  readonly state: OtherState
  readonly bots: readonly PlaceBotRow[]
  readonly sections?: readonly string[]
  readonly newBot?: boolean
}

/** A place of the person's own, in the list on this computer's page. */
interface OwnPlace extends Omit<OwnServer, 'key' | 'kind' | 'name' | 'environmentId' | 'state'> {
  readonly key: PlaceKey
  readonly kind: 'this-computer' | 'my-cloud' | OwnServer['kind']
  /** The page has names of its own for this computer and My Cloud. */
  readonly name: string | null
  readonly environmentId: string | null
  readonly state: OwnServer['state'] | 'asleep' | 'waking'
  readonly here?: true
  /** How this computer's bots are linked with that server's. */
  readonly link?: PlaceLink
}
export type PageState = ReturnType<typeof createPageState>

/** Says what a page may know, from what is held: it waits for no place. */
export function createPageState({
  choice,
  lists,
  clicks,
  servers,
  commands,
  rail,
  cloud,
  computer,
  links,
}: Pick<TogetherFacts, 'cloud' | 'computer' | 'links'> & {
  choice: TogetherSwitch
  lists: Pick<PlaceLists, 'list'>
  clicks: Pick<BotClicks, 'opensCloud'>
  servers: Pick<OwnServers, 'places'>
  commands: Pick<CommandSwitches, 'on'>
  rail: Pick<RailAside, 'railCovered'>
}) {
  function stateOf(home: BotHome): OtherState {
    const state = lists.list(home)?.state ?? 'loading'
    if (home === 'computer') return state
    const { asleep, waking } = cloud()
    if (waking || (clicks.opensCloud() && (asleep || state !== 'ready'))) return 'waking'
    return asleep ? 'asleep' : state
  }

  function otherPlace(home: BotHome): OtherPlace {
    const { bots = [], sections = [], newBot } = lists.list(home) ?? {}
    return {
      home,
      state: stateOf(home),
      bots: withAddresses(home, bots),
      ...(sections.length > 0 && { sections }),
      ...(newBot !== undefined && { newBot }),
    }
  }

  function withAddresses(home: BotHome, bots: readonly PlaceBotRow[]): readonly PlaceBotRow[] {
    try {
      const address = links.addressing(home)
      return address ? bots.map((bot) => ({ ...bot, address: address(bot.id) })) : bots
    } catch {
      return bots // They still open by their ids.
    }
  }

  /** For this computer's page alone: no other learns of the person's servers. */
  function placesOf({ home, other }: Pick<PlacesTogetherState, 'home' | 'other'>): readonly OwnPlace[] | undefined {
    const all = servers.places()
    if (!all) return undefined
    const atServer = all.some((server) => server.home)
    const here: OwnPlace = {
      ...NO_BOTS,
      key: 'computer',
      kind: 'this-computer',
      state: 'ready',
      lastSeenAt: null,
      newBot: true,
      here: true,
      ...(home === 'computer' && !atServer && { home: true }),
    }
    return [here, ...(other ? [myCloud(other, home === 'cloud')] : []), ...all.map(withLink)]
  }

  function myCloud({ state, bots, sections = [], newBot = false }: OtherPlace, isHome: boolean): OwnPlace {
    return {
      ...NO_BOTS,
      key: 'cloud',
      kind: 'my-cloud',
      state: state === 'signin' ? 'signed-out' : state === 'loading' ? 'reconnecting' : state,
      lastSeenAt: lists.list('cloud')?.seenAt ?? null,
      ...(choice.isOff('cloud') ? { off: true } : { bots, sections, newBot }),
      ...(isHome && { home: true }),
    }
  }

  function withLink(server: OwnServer): OwnPlace {
    const link = server.off ? undefined : links.place(server.key, server.environmentId)
    return link ? { ...server, link } : server
  }

  function state(asking: BotHome): PlacesTogetherState {
    const available = choice.offered()
    const active = choice.active()
    const told = {
      other: active ? otherPlace(otherHome(asking)) : null,
      ...(active && { home: homeOf(computer()), arranged: choice.arranged() }),
    } as const
    const common = { v: 1, available, on: choice.on(), here: asking, ...told } as const
    if (asking === 'cloud') return common

    const places = placesOf(told)
    return {
      ...common,
      ...(available && { commands: commands.on() }),
      ...(choice.noticeDue() && { notice: true, ...(homeOf(computer()) === 'cloud' && { profileHome: true }) }),
      ...(places && { places, ...(rail.railCovered() && { railAside: true }) }),
    }
  }

  return { state, stateOf }
}

const NO_BOTS = { name: null, environmentId: null, bots: [], sections: [], newBot: false } as const
