import { realClock } from '../../ground/clock.ts'
import { onFirstUse } from '../../ground/first-use.ts'
import { reasonOf } from '../../ground/steps.ts'
import { tellThisComputer } from '../../places/switching/shown-page.ts'
import type { openTwoPlaces, TwoPlacesNeeds } from './open-two-places.ts'

const WATCH_MS = 60_000

/** Offers to bring bots in two places together, and lets the person's places know where the others live. */
export function wireTwoPlaces(needs: TwoPlacesNeeds) {
  const { mainWindow, senders, shell } = needs
  type TwoPlaces = ReturnType<typeof openTwoPlaces>
  const changed = () => void tellThisComputer(mainWindow.current(), 'two-places:changed')
  /** The launch doesn't wait for all this to load. */
  const { open } = onFirstUse(async () => {
    const { openTwoPlaces } = await import('./open-two-places.ts')
    return openTwoPlaces({ ...needs, changed })
  })
  const failed = (error: unknown) => needs.log(`two places: ${reasonOf(error)}`)

  const channels: Readonly<Record<string, (places: TwoPlaces, key: string) => unknown>> = {
    state(places) {
      places.refresh().catch(failed)
      return places.state()
    },
    accept: (places, key) => places.accept(key),
    dismiss: (places, key) => places.dismiss(key),
  }
  for (const [verb, answer] of Object.entries(channels)) {
    const channel = `two-places:${verb}`
    shell.hub.answer(
      channel,
      senders.localWorkspaceOnly(channel, async (_, key) => answer(await open(), String(key))),
    )
  }

  let stop = realClock.after(WATCH_MS, watch)
  function watch() {
    stop = realClock.after(WATCH_MS, watch)
    open()
      .then((places) => places.look())
      .catch(failed)
  }
  return { close: () => stop() }
}
