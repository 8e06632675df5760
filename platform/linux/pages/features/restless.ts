import type { Feature } from '../feature.ts'

/** So often a page may set out for elsewhere within so many milliseconds. */
const most = 50
const within = 5000

/**
 * Ends the process of a page that keeps leaving. It would keep the whole engine busy, and neither the person's keys nor
 * the page that they choose instead would get through.
 */
export const restless = (): Feature => ({
  operations: {},
  prepare(session) {
    let since = 0
    let count = 0
    session.on('Page.frameRequestedNavigation', ({ reason }) => {
      if (reason === 'initialFrameNavigation') return
      if (performance.now() - since > within) {
        since = performance.now()
        count = 0
      }
      count += 1
      if (count % most) return
      // The engine ends no process with a document on its way. Should the page be faster, it is tried again.
      session.send('Page.stopLoading')
      session.send('Page.crash')
    })
  },
})
