import type { Hub } from '../../../platform/hub.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import {
  type EnvironmentEntry,
  isRemote,
  normalizeOrigin,
  type RemoteEntry,
} from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { isHandSaved } from '../environments/hand-saved.ts'

/** Long enough for My Cloud to be woken before its page loads. */
const WAIT_MS = 45_000
const NEW_BOT = 'places-together:new-bot'

export type NewBotThere = ReturnType<typeof createNewBotThere>

/** Opens another place in the main window and, once its page is there, has that page make a bot, or open one. */
export function createNewBotThere({
  open,
  shown,
  send,
  waking,
  clock = realClock,
}: {
  /** Takes the window to a saved place as a click on it does. */
  open: (id: string) => Promise<unknown>
  /** The address that the main window shows; none while it loads. */
  shown: () => string | undefined
  /** To the main window's page. */
  send: (channel: string, ...values: unknown[]) => void
  /** Whether this is the screen behind which My Cloud wakes. */
  waking: (url: string) => boolean
  clock?: Clock
}) {
  interface Click {
    readonly origin: string
    readonly message: readonly [channel: string, ...values: unknown[]]
    readonly callOff: () => void
  }
  let pending: Click | undefined

  const end = () => {
    pending?.callOff()
    pending = undefined
  }
  const arrived = () => {
    if (!pending || normalizeOrigin(shown()) !== pending.origin) return
    const { message } = pending
    end()
    send(...message)
  }

  return {
    /** Settles once the switch is over, and fails as it did. The newest click replaces the one before. */
    async ask({ id, origin }: RemoteEntry, channel = NEW_BOT, ...values: unknown[]): Promise<true> {
      end()
      const click: Click = { origin, message: [channel, ...values], callOff: clock.after(WAIT_MS, end) }
      pending = click
      try {
        await open(id)
      } catch (error) {
        if (pending === click) end()
        throw error
      }
      if (pending !== click) return true

      // The place may have been on screen already.
      arrived()
      const url = shown()
      // Still elsewhere: the switch failed, or the person said no.
      if (url && !waking(url)) end()
      return true
    },
    /** The main window's page came to rest. */
    arrived,
    /** The main window shows another address; `own` is the origin of this computer's pages, where a wait goes on. */
    navigated(url: string, own: string) {
      const origin = normalizeOrigin(url)
      if (pending && origin && origin !== pending.origin && origin !== own) end()
    },
  }
}

/** Lets this computer's page ask for a new bot in My Cloud or a saved server. Other Clouds have ways of their own. */
export function installNewBotThere({
  hub,
  guard,
  saved,
  cloudOrigin,
  inPlace,
  turn,
  there,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  /** This computer's own page, in the main window. */
  guard: Guard
  saved: () => readonly EnvironmentEntry[]
  /** My Cloud's. */
  cloudOrigin: () => string | undefined
  /** The place's key when this computer's page can make the bot there by itself. */
  inPlace: (entry: RemoteEntry) => Promise<{ readonly place: string } | undefined>
  /** Goes up with each click on a place. */
  turn: () => number
  there: Pick<NewBotThere, 'ask'>
  t: NativeText
}) {
  const channel = 'environments:new-bot-there'
  const isMyCloud = ({ home, team, origin }: RemoteEntry) => !team && (home || origin === cloudOrigin())

  hub.answer(
    channel,
    guard(channel, async (_, id) => {
      const entry = saved()
        .filter(isRemote)
        .find((place) => place.id === id)
      if (entry && isMyCloud(entry)) return there.ask(entry)
      if (!entry || !isHandSaved(entry)) throw new Error(t('native.places.noLongerHere'))

      const before = turn()
      const made = await inPlace(entry).catch(() => undefined)
      if (made) return made
      // The person went elsewhere meanwhile, and stays there.
      return turn() === before ? there.ask(entry) : true
    }),
  )
}
