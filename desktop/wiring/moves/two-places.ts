import { realClock } from '../../ground/clock.ts'
import { onFirstUse } from '../../ground/first-use.ts'
import { reasonOf } from '../../ground/steps.ts'
import { answerArea } from '../../pages/senders/channel-rows.ts'
import { tellThisComputer } from '../../places/switching/shown-page.ts'
import type { TwoPlacesNeeds } from './open-two-places.ts'

const WATCH_MS = 60_000

/** Offers to bring bots in two places together, and lets the person's places know where the others live. */
export function wireTwoPlaces(needs: TwoPlacesNeeds) {
  const { mainWindow, senders, shell } = needs
  const changed = () => void tellThisComputer(mainWindow.current(), 'two-places:changed')
  /** The launch doesn't wait for all this to load. */
  const { open } = onFirstUse(async () => {
    const { openTwoPlaces } = await import('./open-two-places.ts')
    return openTwoPlaces({ ...needs, changed })
  })
  const failed = (error: unknown) => needs.log(`two places: ${reasonOf(error)}`)

  answerArea(shell.hub, {
    guard: senders.localWorkspaceOnly,
    open,
    answers: {
      'two-places:state'(places) {
        places.refresh().catch(failed)
        return places.state()
      },
      'two-places:accept': (places, key) => places.accept(String(key)),
      'two-places:dismiss': (places, key) => places.dismiss(String(key)),
    },
  })

  let stop = realClock.after(WATCH_MS, watch)
  function watch() {
    stop = realClock.after(WATCH_MS, watch)
    open()
      .then((places) => places.look())
      .catch(failed)
  }
  return { changed, close: () => stop() }
}
