import { setTimeout as sleep } from 'node:timers/promises'
import type { Engine } from '../../engine/engine.ts'
import { endBusyPage, letCatchUp } from '../../engine/held-pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/** Titles that a page may give itself within a tenth of a second. */
const most = 100
/** A page does nothing else that answers nobody for so many times the patience, while the engine is behind as often. */
const long = 2

/**
 * Ends a page that renames itself without end. The engine takes in every title, and gets to nothing else: neither the
 * person's keys nor the page that they choose instead would get through, in the end not even the order to end the page.
 */
export const renaming =
  ({ engine, patience }: { engine: Pick<Engine, 'pid'>; patience: number }) =>
  ({ page }: FeatureHost): Feature => {
    page.onBody(({ surface, session, target }) => {
      let asking = false
      let titles = 0
      /** How often the engine was behind since the page was asked. */
      let delays = 0
      surface.onTitle(async () => {
        titles += 1
        if (asking) return
        asking = true
        delays = 0
        const meanwhile = judge()
        const isBehind = () => {
          delays += 1
        }
        // Even titles would be told more and more seldom.
        await Promise.allSettled([meanwhile, letCatchUp(engine, session, { meanwhile, isBehind })])
        asking = false
      })

      async function judge() {
        if (await renamesWithoutEnd()) await endBusyPage(engine, session)
      }

      async function renamesWithoutEnd() {
        const answer = countTitles(session, target).catch(() => 0)
        for (let waits = 1; ; waits += 1) {
          titles = 0
          const count = await Promise.race([answer, sleep(patience)])
          if (count !== undefined) return count > most
          if (waits >= long && delays >= long && titles) return true
        }
      }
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
