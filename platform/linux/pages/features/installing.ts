import type { Feature } from '../feature.ts'

/**
 * Keeps pages from having themselves installed. The engine would put a launcher on the desktop, with a name and picture
 * of the page's choice, that opens it in the app's own sessions but past the app.
 */
export const installing = (): Feature => ({
  operations: {},
  prepare(session) {
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: keepOffer, runImmediately: true })
  },
})

/**
 * The page can ask the person by this event alone, and hears of it only once it has opened its document anew. Then it
 * gets the answer of somebody who doesn't want that.
 */
const keepOffer = /* js */ `{
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }, true)
  const offer = globalThis.BeforeInstallPromptEvent?.prototype
  if (offer) offer.prompt = async () => ({ outcome: 'dismissed', platform: '' })
}`
