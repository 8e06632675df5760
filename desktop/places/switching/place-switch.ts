import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { runSteps } from '../../ground/steps.ts'

/** How long a place stays listed as opening while its page still loads. */
export const PAGE_SETTLE_MS = 30_000

/** The place clicked last, while it opens. */
interface SwitchTarget {
  readonly id: string
  /** My Cloud is being woken for it. */
  readonly waking?: true
}

/** True once a newer click has come: the work must then leave the window and the saved places alone. */
export type Stale = () => boolean

/**
 * The order of the person's clicks on places: each is taken at once, and the last one wins. Whatever moves the main
 * window to another place goes through `ask`.
 */
export function createPlaceSwitch<Kept>({
  changed = () => {},
  stop = () => {},
  kept = () => undefined,
  pageSettled = () => undefined,
  clock = realClock,
  log,
}: {
  /** The listing changed. */
  changed?: () => unknown
  /** Ends what the click before has begun in the window. */
  stop?: () => unknown
  /** What the next launch would open. */
  kept?: () => Kept | undefined
  /** Settles when the window's page has loaded; nothing while none loads. */
  pageSettled?: () => Promise<unknown> | undefined
  clock?: Clock
  log: Log
}) {
  let turn = 0
  let target: SwitchTarget | undefined
  let replacing = false
  let before: Kept | undefined
  /** Settled at the end of the clicks under way. */
  let over = Promise.withResolvers<void>()

  const tell = () => runSteps([{ name: 'places that open', run: changed }], log)

  return {
    target: () => target,
    turn: () => turn,
    /** Whether the click took the place of one whose place was still opening. */
    replacing: () => replacing,
    /** What the next launch would have opened before the clicks under way. */
    before: () => before,
    /** Settles once no click's place is still opening. */
    async idle() {
      while (target) await over.promise
    },
    waking(on: boolean) {
      if (!target || (target.waking ?? false) === on) return
      target = { id: target.id, ...(on && { waking: true }) }
      tell()
    },
    /** Settles once the place is open and its page has loaded, or a newer click has come. */
    async ask<Answer>(id: string, open: (stale: Stale) => Answer | Promise<Answer>): Promise<Answer> {
      turn += 1
      const own = turn
      const stale = () => turn !== own
      replacing = target !== undefined
      if (!target) {
        before = kept()
        over = Promise.withResolvers()
      }
      target = { id }
      runSteps([{ name: 'opening of the place before', run: stop }], log)
      tell()
      try {
        return await open(stale)
      } finally {
        if (!stale()) await settled()
        if (!stale()) {
          target = before = undefined
          replacing = false
          over.resolve()
          tell()
        }
      }
    },
  }

  async function settled() {
    const loaded = pageSettled()
    if (!loaded) return
    const { promise: tooLong, resolve } = Promise.withResolvers<void>()
    const callOff = clock.after(PAGE_SETTLE_MS, resolve)
    await Promise.race([loaded, tooLong])
    callOff()
  }
}
export type PlaceSwitch<Kept> = ReturnType<typeof createPlaceSwitch<Kept>>

/** Settles when the window's page has stopped loading or is gone; nothing while none loads. */
export function pageSettled(window: AppWindow | undefined): Promise<void> | undefined {
  const page = window?.page
  if (!page?.loading()) return undefined
  const { promise, resolve } = Promise.withResolvers<void>()
  const offs = [page.on('stopped', resolve), page.on('destroyed', resolve)]
  return promise.finally(() => {
    for (const off of offs) off()
  })
}
