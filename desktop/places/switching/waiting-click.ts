import { type Clock, realClock } from '../../ground/clock.ts'
import { normalizeOrigin } from '../../ground/saved-places/environments.ts'
import { isSignInPage } from './shown-page.ts'

export type Message = readonly [channel: string, ...values: unknown[]]
/** Has a place's page make a new bot, by its own rules. */
export const NEW_BOT: Message = ['places-together:new-bot']
export const FORGET_NEW_BOT: Message = ['places-together:new-bot-cancel']
/** Has it open one of its bots. */
export const openBot = ({ id: botId, threadId }: { readonly id: string; readonly threadId: string }): Message => [
  'desktop-notifications:open',
  { botId, threadId },
]

/** Enough for My Cloud to be woken before its page loads. */
const WAIT_MS = 45_000
/** How long a page has to hear what it was told. */
const HEARD_MS = 10_000

/** A click whose work is done by the page of another place. */
export interface Click {
  /** Whether an address belongs to that place. */
  readonly isThere: (url: string) => boolean
  /** Takes the window there. */
  readonly go: () => Promise<unknown>
  readonly waitMs?: number
  readonly message: Message
  /** Follows when the page hasn't heard the message in time. */
  readonly takeBack?: Message
  /** It waits no more, whatever came of it. */
  readonly over?: () => void
}

export type WaitingClick = ReturnType<typeof createWaitingClick>

/**
 * Tells another place's page what the person clicked, once that page has loaded in the main window. The newest click
 * replaces the one before, and whoever goes elsewhere meanwhile, be it back, has ended it.
 */
export function createWaitingClick({
  shown,
  send,
  isWaking,
  clock = realClock,
}: {
  /** The address that the main window shows; none while it loads. */
  shown: () => string | undefined
  /** To the main window's page. */
  send: (...message: Message) => void
  /** Whether this is the screen behind which My Cloud wakes. */
  isWaking: (url: string) => boolean
  clock?: Clock
}) {
  let waiting: Click | undefined
  let callOffWait = () => {}
  /** Told to a page that signs the window in, and has to be told to the one that follows. */
  let repeating: Click | undefined
  let callOffHearing = () => {}

  function forget() {
    callOffWait()
    waiting = undefined
  }
  function end() {
    const ended = waiting
    forget()
    ended?.over?.()
  }
  function heard() {
    callOffHearing()
    repeating = undefined
  }

  function arrived() {
    const url = shown()
    const click = waiting ?? repeating
    if (!url || !click?.isThere(url)) return
    if (click === waiting) {
      end()
      callOffHearing = clock.after(HEARD_MS, () => {
        repeating = undefined
        const now = shown()
        if (click.takeBack && now && click.isThere(now)) send(...click.takeBack)
      })
    }
    repeating = isSignInPage(url) ? click : undefined
    send(...click.message)
  }

  return {
    /** Settles once the window's switch is over, and fails as that did. */
    async start(click: Click): Promise<void> {
      end()
      heard()
      waiting = click
      callOffWait = clock.after(click.waitMs ?? WAIT_MS, end)
      try {
        await click.go()
      } catch (error) {
        if (waiting === click) end()
        throw error
      }
      // The place may have been on screen already.
      if (waiting === click) arrived()
      const url = shown()
      // Still elsewhere: the switch failed, or the person said no.
      if (waiting === click && url && !isWaking(url)) end()
    },
    /** Forgets a click without a word to anybody. */
    cancel(click: Click) {
      heard()
      if (waiting === click) forget()
    },
    /** The page has heard what it was told. */
    heard,
    /** The main window's page came to rest. */
    arrived,
    /** The main window shows another address. */
    navigated(url: string) {
      if (waiting && normalizeOrigin(url) && !waiting.isThere(url) && !isWaking(url)) end()
    },
  }
}
