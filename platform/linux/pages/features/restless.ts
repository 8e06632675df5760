import type { Feature } from '../feature.ts'

/** So often a page may set out for elsewhere within so many milliseconds. */
const most = 50
const within = 5000
/** What it counts when a frame shows another text of the page's own, such as an app that a bot is writing, word by word. */
const inline = 0.1

/**
 * Ends the process of a page that keeps leaving. It would keep the whole engine busy, and neither the person's keys nor
 * the page that they choose instead would get through.
 */
export const restless = (): Feature => ({
  operations: {},
  prepare(session) {
    let since = 0
    let count = 0
    session.on('Page.frameRequestedNavigation', ({ reason, url }) => {
      if (reason === 'initialFrameNavigation') return
      if (performance.now() - since > within) {
        since = performance.now()
        count = 0
      }
      count += url === 'about:srcdoc' ? inline : 1
      if (count < most) return
      count = 0
      // The engine ends no process with a document on its way. Should the page be faster, it is tried again.
      session.send('Page.stopLoading')
      session.send('Page.crash')
    })
  },
})
