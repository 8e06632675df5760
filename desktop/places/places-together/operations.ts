import { runSteps, type Step } from '../../ground/steps.ts'
import { parseArrangement } from './arrangement.ts'
import { type BotClicks, otherHome } from './clicks.ts'
import type { CommandSwitches } from './command-switches.ts'
import { type BotHome, type ChatSessions, isServerKey, type OwnServers } from './listed-bots.ts'
import type { PageState } from './page-state.ts'
import type { PlaceLists } from './place-lists.ts'
import type { RailAside } from './rail-aside.ts'
import type { TogetherFacts } from './together-facts.ts'
import type { TogetherSwitch } from './together-switch.ts'

const LOOK_EVERY_MS = 20_000

interface Needs extends Omit<TogetherFacts, 'servers' | 'sessions' | 'clicks'> {
  readonly choice: TogetherSwitch
  readonly lists: PlaceLists
  readonly servers: OwnServers
  readonly sessions: ChatSessions
  readonly clicks: BotClicks
  readonly commands: CommandSwitches
  readonly rail: RailAside
  readonly page: PageState
}

/** What pages and the rest of the app may ask of the one list, and what keeps it to one account, Cloud and workspace. */
export function createOperations(needs: Needs) {
  const {
    choice,
    lists,
    clicks,
    servers,
    sessions,
    commands,
    rail,
    page,
    cloud,
    computer,
    shown,
    focused,
    clock,
    log,
  } = needs
  let scope: string | undefined
  let callOffLook: (() => void) | undefined
  let joined = ''
  /** What pages have heard of, whoever else changes it: whether there can be a list, is one, and how My Cloud is. */
  let offer = '[false,false,null]'

  /** In this order: only servers that are still listed hear that a session there ends. */
  const drops: readonly Step[] = [
    { name: 'open bots of other places', run: () => sessions.close() },
    { name: 'own servers', run: servers.forget },
    { name: 'lists of bots', run: lists.drop },
    { name: 'clicks on bots', run: clicks.drop },
  ]

  /** Drops what was read for another account, Cloud or workspace, whether or not anybody told of the change. */
  function keepScope() {
    const { origin, account = '' } = cloud()
    const next = choice.active() ? [origin, account, computer()].join('\n') : undefined
    if (next === scope) return
    const held = lists.any() || clicks.waiting()
    scope = next
    runSteps(drops, log)
    if (!next) stopLooking()
    if (held) changed()
    else tellJoining()
  }

  /** Every operation goes through here, so that none can show or open what belongs to another scope. */
  function inScope<Operations extends object>(operations: Operations): Operations {
    const checked = Object.entries(operations).map(([name, run]) => [
      name,
      (...given: unknown[]) => {
        keepScope()
        return run(...given)
      },
    ])
    return Object.fromEntries(checked)
  }

  const offerOfNow = () =>
    JSON.stringify([choice.offered(), choice.on(), choice.active() ? page.stateOf('cloud') : null])
  function changed() {
    offer = offerOfNow()
    runSteps(needs.afterChange, log)
    tellJoining()
  }
  function tellJoining() {
    const ready = servers.places()?.filter(({ state }) => state === 'ready') ?? []
    const next = JSON.stringify([choice.choice(), choice.on(), scope, ready.map(({ key }) => key)])
    if (next === joined) return
    joined = next
    runSteps(needs.afterJoining, log)
  }

  const tried = (name: string, run: () => unknown) => runSteps([{ name, run }], log)

  /** The person's own servers are listed without a My Cloud, too. */
  const isInUse = () => scope !== undefined || servers.on()

  function look() {
    keepScope()
    callOffLook = undefined
    if (!isInUse()) return
    callOffLook = clock.after(LOOK_EVERY_MS, look)
    const place = shown()
    if (scope && (place === 'computer' || place === 'cloud') && focused()) void lists.refresh(otherHome(place))
    if (place === 'computer') servers.look()
    sessions.reconcile()
  }
  function stopLooking() {
    callOffLook?.()
    callOffLook = undefined
  }

  function state(asking: BotHome) {
    if (isInUse()) callOffLook ??= clock.after(LOOK_EVERY_MS, look)
    if (choice.active()) void lists.refresh(otherHome(asking))
    if (asking === 'computer') servers.look()
    return page.state(asking)
  }

  const operations = inScope({
    state,
    /** The account, My Cloud's address or the workspace that runs may be another one now. */
    scopeChanged() {
      // A page that asked before the sign-in was restored has seen neither a list nor the notice.
      if (offerOfNow() !== offer) changed()
      if (shown() === 'computer') servers.look()
    },
    /** Bots here reach those of the other place by new addresses, or by none. */
    linkChanged() {
      if (choice.active() && lists.any()) changed()
    },

    /** With `listOnly`, nothing but the list: who turns it so has read of nothing else. */
    set(asking: BotHome, on: boolean, { listOnly = false } = {}) {
      if (on && asking !== 'computer') throw new Error("Turn this on from this computer's page.")
      const wasOn = choice.on()
      choice.turn(on, { repair: !listOnly })
      // With nobody signed in, the switch is off whatever was chosen.
      if (choice.on() && !wasOn && !listOnly) needs.lending.turnedOn()
      if (!on) tried('own servers', servers.switchedOff)
      keepScope()
      changed()
      return state(asking)
    },

    /** This computer's page has told the person that the switch is on. From now on it is. */
    noticeShown(asking: BotHome): boolean {
      const { account } = cloud()
      if (asking !== 'computer' || account === undefined || !choice.noticeDue()) return false
      choice.noticed(account)
      keepScope()
      changed()
      return choice.active()
    },
    noticeDone(asking: BotHome) {
      const { account } = cloud()
      if (asking !== 'computer' || account === undefined) return
      tried('notice not closed for good', () => choice.closed(account))
      changed()
    },

    /** Turns one place off in the list, or on again. */
    setPlace(asking: BotHome, key: string, on: boolean) {
      const isPlace = key === 'cloud' || (isServerKey(key) && servers.knows(key))
      if (asking !== 'computer' || choice.untouchable() || !servers.on() || !isPlace)
        throw new Error("Turn a place on or off from this computer's page.")
      choice.turnPlace(key, on)
      if (!on) tried('open bot there', () => sessions.close(key))
      servers.forget()
      changed()
      return state(asking)
    },

    /** The person moved bots in the list. */
    arrange(_asking: BotHome, entries: unknown) {
      const { account } = cloud()
      if (choice.active() && account !== undefined && choice.arrange(account, parseArrangement(entries))) changed()
      return choice.arranged()
    },

    /** For a page that hears nothing more from a bot of My Cloud. Asks the hosted service alone. */
    async cloudAwake(asking: BotHome): Promise<boolean> {
      const mayBe = () => choice.active() && !cloud().asleep
      if (asking !== 'computer' || !mayBe()) return false
      return (await needs.powerChecked().catch(() => false)) && mayBe()
    },

    setCommands: commands.setCommands,
    commandsBetween: commands.commandsBetween,
    setCommandsBetween: commands.setCommandsBetween,

    open: clicks.open,
    openInPlace: clicks.openInPlace,
    newBotChoice: clicks.newBotChoice,
    newBot: clicks.newBot,
    newBotInPlace: clicks.newBotInPlace,
    newBotHeard: clicks.newBotHeard,
    /** The window's page came to rest. A click that waited for it comes after this. */
    arrived() {
      if (shown() === 'cloud') lists.cloudShown()
    },
  })

  return {
    ...operations,
    /** For whoever links them with other places. */
    ownServers: servers,
    on: choice.active,
    /** Whatever workspace runs now. */
    switchOn: () => cloud().origin !== undefined && choice.on(),
    offered: () => (choice.offered() ? { on: choice.on() } : undefined),
    chosen: choice.choice,
    /** The person uses this computer's page. */
    pageInUse: () => shown() === 'computer' && focused(),
    /** The person turned it off, or has yet to hear of it. A file that can't be read says neither. */
    switchedOff: () => !choice.untouchable() && !choice.on(),
    commandsChanged: commands.commandsChanged,
    /** A place may have changed while one of its bots is open here. */
    reconcile: () => tried('open bots of other places', sessions.reconcile),
    dropSessions: sessions.drop,
    changed,
    ...rail,
    /** Settles once the places know that nothing of theirs is open here any more. */
    async close() {
      stopLooking()
      const told = sessions.close()
      runSteps(drops, log)
      await told
    },
  }
}
