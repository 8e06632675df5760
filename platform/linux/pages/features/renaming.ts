import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/** Titles that a page may give itself within a tenth of a second. */
const most = 100
/** A page that answers nobody for so many milliseconds, and has a new title so often meanwhile, does nothing else. */
const patience = 2000
const meanwhile = 3

/**
 * Ends a page that renames itself without end. The engine takes in every title, and gets to nothing else: neither the
 * person's keys nor the page that they choose instead would get through, in the end not even the order to end the page.
 */
export const renaming =
  ({ endBusiestPage }: { endBusiestPage: () => Promise<void> }) =>
  ({ page }: FeatureHost): Feature => {
    page.onBody(({ surface, session, target }) => {
      let asked: number | undefined
      let since = 0
      surface.onTitle(async () => {
        since += 1
        if (asked !== undefined) {
          if (since < meanwhile || performance.now() - asked < patience) return
          since = 0
          return endBusiestPage()
        }
        asked = performance.now()
        since = 0
        const count = await countTitles(session, target).catch(() => 0)
        asked = undefined
        if (count > most) await endBusiestPage()
      })
    })
    return { operations: {} }
  }

/** Counted where the page can't reach. */
async function countTitles(session: Session, frameId: string): Promise<number> {
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
    frameId,
    worldName: ownWorld,
  })
  const { result } = await session.send('Runtime.evaluate', { contextId, expression: counting, awaitPromise: true })
  return Number(result.value)
}

const counting = /* js */ `new Promise((done) => {
  let count = 0
  const end = () => {
    observer.disconnect()
    done(count)
  }
  const observer = new MutationObserver((changes) => {
    for (const { target } of changes) if ([target, target.parentNode].some((node) => node?.nodeName === 'TITLE')) count += 1
    if (count > ${most}) end()
  })
  observer.observe(document, { subtree: true, childList: true, characterData: true })
  setTimeout(end, 100)
})`
