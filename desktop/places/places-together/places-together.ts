import { createCommandSwitches } from './command-switches.ts'
import { createOperations } from './operations.ts'
import { createPageState } from './page-state.ts'
import { createPlaceLists } from './place-lists.ts'
import { createRailAside } from './rail-aside.ts'
import type { TogetherFacts } from './together-facts.ts'
import { createTogetherSwitch } from './together-switch.ts'

export type PlacesTogether = ReturnType<typeof createPlacesTogether>

/** One list of the person's bots, wherever they live. Pages ask for it anew whenever they hear that it changed. */
export function createPlacesTogether(facts: TogetherFacts) {
  const { file, cloud, computer, lending, links, today } = facts
  const changed = () => operations.changed()
  const account = () => cloud().account

  const choice = createTogetherSwitch({
    file,
    account,
    offered: () => cloud().origin !== undefined && computer() !== undefined,
    now: today,
  })
  const lists = createPlaceLists({ ...facts, active: choice.active, changed })
  const servers = facts.servers({
    account,
    switchedOn: () => !choice.untouchable() && choice.on(),
    placeOff: choice.isOff,
    changed() {
      operations.reconcile()
      changed()
    },
  })
  const sessions = facts.sessions(servers)
  const clicks = facts.clicks({
    active: choice.active,
    list: lists.list,
    stateOf: (home) => page.stateOf(home),
    withAis: lists.withAis,
    servers,
    sessions,
    changed,
  })
  const commands = createCommandSwitches({
    choice,
    servers,
    lent: lending.commands,
    between: links.commands,
    changed,
  })
  const rail = createRailAside({ ...facts, servers, listsCloud: () => choice.active() && !choice.isOff('cloud') })
  const page = createPageState({ ...facts, choice, lists, clicks, servers, commands, rail })
  const operations = createOperations({ ...facts, choice, lists, servers, sessions, clicks, commands, rail, page })
  return operations
}
