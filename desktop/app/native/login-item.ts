import type { Hub } from '../../../platform/hub.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'

/**
 * How one system starts the app when the person signs in. Three want it to: the person, lending this computer (so that
 * it can be used again after a restart), and the always-on home. Each takes away only what is its own.
 */
export interface LoginEntry {
  /** Whether the person's own switch is on. */
  chosen(): boolean
  /** Whether anything starts the app. */
  starts(): boolean
  /** Whether this launch came from one. */
  startedApp(): boolean
  choose(on: boolean): void
  /** Lending's own entry, while anything is lent. */
  follow(on: boolean): void
  /** Answers what the home has to remember of the person's earlier choice. */
  homeAdd(): boolean | null
  homeRelease(was: HomeRelease): void
}

interface HomeRelease {
  /** What `homeAdd` answered. */
  readonly declined?: boolean | null
  /** Something is lent now: what the home no longer needs goes on as lending's. */
  readonly lending?: boolean
}

export type LoginItem = ReturnType<typeof createLoginItem>

/** Whether the app starts when the person signs in. A build that isn't installed never enters itself. */
export function createLoginItem({ packaged, entry }: { packaged: boolean; entry: LoginEntry }) {
  let held = false
  let isLent = false
  let afterChoice = () => {}

  function follow(on: boolean) {
    isLent = on
    if (!packaged || (held && !on)) return
    try {
      entry.follow(on)
    } catch {
      // Lending works without it until the next restart.
    }
  }

  return {
    available: () => packaged,
    chosen: () => packaged && readable(entry.chosen),
    starts: () => packaged && readable(entry.starts),
    startedHidden: () => readable(entry.startedApp),
    /** The person's choice. Fails when the system refuses it. */
    choose(on: boolean) {
      if (packaged) entry.choose(on)
      // The person's own entry had taken the place of lending's.
      if (!on && isLent) follow(true)
      afterChoice()
    },
    whenChosen(run: () => void) {
      afterChoice = run
    },
    /** Keeps lending's entry there when lending stops. */
    hold(on: unknown) {
      held = on === true
    },
    follow,
    homeAdd: () => (packaged ? entry.homeAdd() : null),
    homeRelease(was: HomeRelease = {}) {
      if (packaged) entry.homeRelease(was)
    },
  }
}

/** A system that doesn't answer starts nothing. */
function readable(read: () => boolean): boolean {
  try {
    return read()
  } catch {
    return false
  }
}

/** The switch in Settings. */
export function installLoginItem({
  hub,
  guard,
  loginItem,
  changed,
}: {
  hub: Hub
  guard: Guard
  loginItem: LoginItem
  /** Told after each use of the switch, whatever came of it. */
  changed: () => void
}) {
  const state = () => ({ available: loginItem.available(), on: loginItem.chosen() })
  const set = (_from: unknown, on: unknown) => {
    loginItem.choose(on === true)
    changed()
    return state()
  }
  hub.answer('open-at-login:state', guard('open-at-login:state', state))
  hub.answer('open-at-login:set', guard('open-at-login:set', set))
}
