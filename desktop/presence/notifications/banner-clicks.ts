import type { Clock } from '../../ground/clock.ts'
import { type Click, openBot, type WaitingClick } from '../../places/switching/waiting-click.ts'

/** How long a click waits for its place: a Cloud may have to wake first. */
const WAIT_MS = 120_000

/** A place that the window can show. */
export interface BannerPlace {
  readonly id: string
  /** Takes the window there, as the person's click on the place does. */
  readonly open: () => Promise<unknown>
}
/** A bot's conversation, as its own place knows it. */
interface Conversation {
  readonly botId: string
  readonly threadId: string
}

/** Brings up the place that a banner came from, whatever the window shows by now, and opens the conversation there. */
export function createBannerClicks({
  reveal,
  shown,
  placeAt,
  turn,
  waiting,
  clock,
}: {
  /** Brings the app's window to the front. */
  reveal: () => void
  /** The address that the window shows; nothing while it loads. */
  shown: () => string | undefined
  placeAt: (url: string) => BannerPlace | undefined
  /** Counts the person's clicks on places. */
  turn: () => number
  waiting: Pick<WaitingClick, 'start' | 'cancel'>
  clock: Clock
}) {
  /** Clicked while the window loads something, which goes first. */
  let next: { readonly go: () => void; readonly turn: number; readonly at: number } | undefined
  let last: Click | undefined

  function start(place: BannerPlace, { botId, threadId }: Conversation, waitMs: number) {
    const isThere = (url: string) => placeAt(url)?.id === place.id
    last = {
      isThere,
      async go() {
        if (!isThere(shown() ?? '')) await place.open()
      },
      waitMs,
      message: openBot({ id: botId, threadId }),
    }
    // Whoever opens the place tells the person why it doesn't.
    waiting.start(last).catch(() => {})
  }

  /** The window has come to rest. */
  function arrived() {
    if (!next || shown() === undefined) return
    const { go, at, turn: asked } = next
    next = undefined
    if (turn() === asked && clock.now() - at <= WAIT_MS) go()
  }

  return {
    arrived,
    clicked(place: BannerPlace, conversation: Conversation) {
      if (last) waiting.cancel(last)
      reveal()
      const at = clock.now()
      next = { go: () => start(place, conversation, WAIT_MS - (clock.now() - at)), turn: turn(), at }
      arrived()
    },
  }
}
export type BannerClicks = ReturnType<typeof createBannerClicks>
