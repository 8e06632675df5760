import type { Feature, FeatureHost } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/** A page that a program drives goes on as if the person were in it, and does nothing to their desktop. */
export const driven = ({ page }: FeatureHost): Feature => ({
  operations: {},
  prepare(session, kind) {
    if (!page.options.driven) return
    // What fills the screen elsewhere then fills the page's own place.
    if (kind === 'page') session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    const source = letScreenLock
    session.send('Page.addScriptToEvaluateOnNewDocument', { worldName: ownWorld, runImmediately: true, source })
  },
})

// The engine keeps the screen on for a film. It listens to that before anybody else does, so it takes this one to be over,
// and the page doesn't hear.
const letScreenLock = /* js */ `addEventListener('playing', ({ target }) => {
  const over = new Event('emptied')
  const hide = (event) => event === over && event.stopImmediatePropagation()
  target.addEventListener('emptied', hide, true)
  setTimeout(() => {
    target.dispatchEvent(over)
    target.removeEventListener('emptied', hide, true)
  })
}, true)`
