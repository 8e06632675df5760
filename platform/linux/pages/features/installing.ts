import type { Feature } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/**
 * Keeps pages from having themselves installed. The engine would put a launcher on the desktop, with a name and picture
 * of the page's choice, that opens it in the app's own sessions but past the app.
 */
export const installing = (): Feature => ({
  operations: {},
  prepare(session) {
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: ownWorld,
      runImmediately: true,
      source: keepOffer,
    })
  },
})

/** Heard before the page's own scripts, which can ask the person by this event alone. */
const keepOffer = /* js */ `addEventListener('beforeinstallprompt', (event) => {
  event.preventDefault()
  event.stopImmediatePropagation()
}, true)`
