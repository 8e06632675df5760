import type { Hub } from '../../../platform/hub.ts'
import {
  type EnvironmentEntry,
  isRemote,
  normalizeOrigin,
  type RemoteEntry,
} from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import { type Message, NEW_BOT, type WaitingClick } from './waiting-click.ts'

/** What a page learns when it can make the bot itself: the place's key. */
export interface MadeHere {
  readonly place: string
}

type PageThere = ReturnType<typeof createPageThere>

/** Has the page of a saved place do something: the window goes there first. */
export function createPageThere({
  click,
  open,
  turn,
}: {
  click: Pick<WaitingClick, 'start'>
  /** Takes the window to a saved place as a click on it does. */
  open: (id: string) => Promise<unknown>
  /** Goes up with each click on a place. */
  turn: () => number
}) {
  /** Settles once the switch is over, and fails as it did. */
  async function tell({ id, origin }: Pick<RemoteEntry, 'id' | 'origin'>, message: Message): Promise<true> {
    await click.start({ isThere: (url) => normalizeOrigin(url) === origin, go: () => open(id), message })
    return true
  }

  return {
    tell,
    /** A new bot in that place, which this computer's page makes by itself where it can. */
    async newBot(
      entry: Pick<RemoteEntry, 'id' | 'origin'>,
      inPlace: () => Promise<MadeHere | null>,
    ): Promise<MadeHere | true> {
      const before = turn()
      const made = await inPlace().catch(() => null)
      if (made) return made
      // The person went elsewhere meanwhile, and stays there.
      return turn() === before ? tell(entry, NEW_BOT) : true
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
  there,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  /** This computer's own page, in the main window. */
  guard: Guard
  saved: () => readonly EnvironmentEntry[]
  /** My Cloud's. */
  cloudOrigin: () => string | undefined
  /** Whether this computer's page can make the bot there by itself. */
  inPlace: (entry: RemoteEntry) => Promise<MadeHere | null>
  there: PageThere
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
      if (entry && isMyCloud(entry)) return there.tell(entry, NEW_BOT)
      if (!entry || !isHandSaved(entry)) throw new Error(t('native.places.noLongerHere'))
      return there.newBot(entry, () => inPlace(entry))
    }),
  )
}
