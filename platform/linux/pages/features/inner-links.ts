import type { Feature } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/**
 * A link within a document leads there, also when it is followed early. A frame in a process of its own is laid out
 * only once its page has told how much of it shows; the engine forgets a link that was followed before.
 */
export const innerLinks = (): Feature => ({
  operations: {},
  prepare(session, kind) {
    if (kind === 'frame')
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: ownWorld,
        runImmediately: true,
        source: goToTarget,
      })
  },
})

const goToTarget = /* js */ `{
  const go = () => requestAnimationFrame(() => scrollY || document.querySelector(':target')?.scrollIntoView())
  if (document.readyState === 'complete') go()
  else addEventListener('load', go, { once: true })
}`
