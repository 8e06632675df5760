import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { activeRemote } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** How long a person who chose to wait is left alone. */
const ASK_AGAIN_MS = 60_000

/** Says that a server's page hangs, with a button that leaves it, for as long as it does. */
export function offerWayOut(
  window: AppWindow,
  {
    places,
    desk,
    leave,
    t,
    clock = realClock,
  }: {
    places: Pick<SavedPlaces, 'current'>
    desk: Pick<Desk, 'ask'>
    /** Takes the window to this computer. */
    leave: () => void
    t: NativeText
    clock?: Clock
  },
) {
  let over = new AbortController()
  for (const end of ['back-again', 'navigated', 'gone', 'destroyed'] as const)
    window.page.on(end, () => {
      over.abort()
      over = new AbortController()
    })

  window.page.on('hung', async () => {
    const { signal } = over
    const place = activeRemote(places.current())
    while (place && !signal.aborted) {
      const question = {
        kind: 'warning',
        message: t('native.dialog.hanging.title', { name: place.name }),
        buttons: [t('native.dialog.hanging.wait'), t('native.dialog.hanging.leave')],
        // Whoever types on finds the words again when the page comes back.
        preferred: 0,
        cancel: 0,
      } as const
      const leaves = (await desk.ask(question, window, signal)) === 1
      if (leaves && !signal.aborted) return leave()
      await wait(clock, ASK_AGAIN_MS)
    }
  })
}
