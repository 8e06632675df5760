import type { BridgeWorld } from '../../../platform/hub.ts'
import { isText, isYesOrNo } from './conversions.ts'
import { type Callback, readNow, type Subscription } from './forms.ts'
import { FIXED_SETTINGS_ACTIONS } from './shared-lists.ts'

export type EarlyEvents = ReturnType<typeof hearEarlyEvents>

/** A page that starts listening later, after a sign-in say, makes no bot. */
export const NEW_BOT_HELD_MS = 10_000

/**
 * The main process tells a page some things before the page's scripts listen, so the bridge does from the start. How
 * long it holds what nobody heard differs from event to event.
 */
export function hearEarlyEvents(shell: BridgeWorld, ownPage: boolean) {
  return {
    packageLink: holdLatest(shell, 'package:install', { takes: isText, forGood: true }),
    chatLink: holdLatest(shell, 'chat:open', { takes: isText }),
    newBot: holdNewBot(shell),
    notification: holdLatest(shell, 'desktop-notifications:open', {}),
    settings: holdSettings(shell),
    language: followLanguage(shell),
    // Only the rail's page has use for these, and it is one of this computer's.
    ...(ownPage && {
      railLook: keepLatest(shell, 'rail:look', (look) =>
        isText((look as { skin?: unknown } | null)?.skin) ? look : undefined,
      ),
      railUnread: keepLatest(shell, 'rail:unread', (dot) => (isYesOrNo(dot) ? dot : null)),
    }),
  }
}

/** The callbacks that a page gave for one event. */
export function createCallbacks() {
  const all = new Set<{ readonly run: Callback }>()
  return {
    any: () => all.size > 0,
    add(run: Callback) {
      const one = { run }
      all.add(one)
      return () => void all.delete(one)
    },
    call(...values: unknown[]) {
      for (const { run } of [...all]) callBack(run, ...values)
    },
  }
}

/** A callback that fails is the page's own affair: the others are called all the same. */
export function callBack(run: Callback, ...values: unknown[]) {
  try {
    run(...values)
  } catch (error) {
    console.error(error)
  }
}

/** Holds the latest value for the first that subscribes; `forGood`, for all that ever do. */
export function holdLatest(
  shell: BridgeWorld,
  channel: string,
  { takes = () => true, forGood = false }: { takes?: (value: unknown) => boolean; forGood?: boolean },
): Subscription {
  const callbacks = createCallbacks()
  let held: unknown
  shell.on(channel, (value) => {
    if (!takes(value)) return
    if (forGood || !callbacks.any()) held = value
    callbacks.call(value)
  })
  return (run) => {
    const off = callbacks.add(run)
    const value = held
    if (!forGood) held = undefined
    if (value) callBack(run, value)
    return off
  }
}

/** Holds the section to open until this turn of the page's script is over: what is gone again by then consumes nothing. */
export function holdSettings(shell: BridgeWorld): Subscription {
  const callbacks = createCallbacks()
  let held: unknown
  shell.on('app:open-settings', (value) => {
    const section = (FIXED_SETTINGS_ACTIONS as readonly unknown[]).includes(value) ? value : undefined
    if (!callbacks.any()) {
      held = section ?? held
      return
    }
    held = undefined
    callbacks.call(section)
  })
  return (run) => {
    const off = callbacks.add(run)
    queueMicrotask(() => {
      if (held === undefined || !callbacks.any()) return
      const section = held
      held = undefined
      callbacks.call(section)
    })
    return off
  }
}

/** Holds the wish for a new bot for a moment, and tells the main process once a page has heard it. */
export function holdNewBot(shell: BridgeWorld): Subscription {
  const callbacks = createCallbacks()
  let askedAt = Number.NEGATIVE_INFINITY
  const forget = () => {
    askedAt = Number.NEGATIVE_INFINITY
  }
  const hear = () => {
    shell.call('places-together:new-bot-heard').catch(() => {})
    callbacks.call()
  }
  shell.on('places-together:new-bot', () => {
    if (callbacks.any()) hear()
    else askedAt = Date.now()
  })
  shell.on('places-together:new-bot-cancel', forget)
  return (run) => {
    const off = callbacks.add(run)
    const inTime = Date.now() - askedAt <= NEW_BOT_HELD_MS
    forget()
    if (inTime) hear()
    return off
  }
}

/** Gives a new subscriber the latest value at once, unless it is null. What `read` leaves undefined never happened. */
export function keepLatest(shell: BridgeWorld, channel: string, read: (value: unknown) => unknown): Subscription {
  const callbacks = createCallbacks()
  let latest: unknown = null
  shell.on(channel, (value) => {
    const told = read(value)
    if (told === undefined) return
    latest = told
    callbacks.call(told)
  })
  return (run) => {
    const off = callbacks.add(run)
    if (latest !== null) callBack(run, latest)
    return off
  }
}

/** The person's language: read once, then followed through what this page and others pick. */
export function followLanguage(shell: BridgeWorld) {
  const callbacks = createCallbacks()
  let choice: unknown
  shell.on('desktop-language:changed', (language) => {
    if (!isText(language)) return
    choice = language
    callbacks.call(language)
  })
  return {
    choice() {
      if (choice === undefined) choice = readNow(shell, 'desktop-language:read', isText)
      return choice
    },
    pick(language: string) {
      choice = language
    },
    onChange: callbacks.add,
  }
}
