import type { Feature, FeatureHost } from '../feature.ts'

/** A page whose process ends again within so many milliseconds would go on like that. */
const soon = 60_000

/**
 * Where apps share their page's process, one can end it, each time that the page is loaded again. So after the second time,
 * the page's next document has no apps.
 */
export const endingFrames = ({ page, events }: FeatureHost): Feature => {
  let last = Number.NEGATIVE_INFINITY
  let endsAgain = false
  /** Lets apps run in the next document. */
  let allow = () => {}
  events.on('gone', () => {
    const now = performance.now()
    endsAgain = now - last < soon
    last = now
  })
  // Before that, a page without a process takes no scripts.
  events.on('navigated', async () => {
    allow()
    allow = () => {}
    if (!endsAgain) return
    endsAgain = false
    const session = await page.session()
    const script = { source: withoutApps, runImmediately: true }
    const added = session.send('Page.addScriptToEvaluateOnNewDocument', script)
    allow = () =>
      void added
        .then(({ identifier }) => session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
        // Another engine's page may have come in its place, which knows nothing of that.
        .catch(() => {})
  })
  return { operations: {} }
}

const withoutApps = `if (origin === 'null' && self !== top) stop()`
