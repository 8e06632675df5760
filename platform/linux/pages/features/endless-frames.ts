import { setTimeout as sleep } from 'node:timers/promises'
import type { Feature, FeatureHost } from '../feature.ts'
import { scriptWorlds } from '../script-worlds.ts'

/** Milliseconds from one order to end what runs to the next, and how often it is given. */
const pause = 300
const most = 20

/**
 * Empties the frames of apps when their page hangs and doesn't come back. Where it shares its process with them, as on
 * computers with rules for extensions, an app that never ends would keep the person from that page, also each time it is
 * loaded again.
 */
export const endlessFrames =
  ({ patience }: { patience: number }) =>
  ({ page, events }: FeatureHost): Feature => {
    let hangs = 0
    events.on('back-again', () => {
      hangs += 1
    })
    events.on('hung', async () => {
      const own = hangs
      const session = await page.session()
      // Nobody can tell whose script runs: one of the page's own would end, too.
      await sleep(3 * patience, undefined, { ref: false })
      // Also answered while a script runs, but not by a page that stands still, as on a computer short of memory. That one
      // goes on by itself.
      await session.send('Performance.getMetrics').catch(() => {})
      await sleep(patience, undefined, { ref: false })
      if (own !== hangs || session.ended()) return
      const frames = new Set([...scriptWorlds(session).values()].map(({ frame }) => frame))
      const emptied = [...frames]
        .filter(isApp)
        .map((frameId) => session.send('Page.navigate', { frameId, url: 'about:blank' }))
      if (!emptied.length) return
      let isOver = false
      const over = Promise.allSettled(emptied).then(() => {
        isOver = true
      })
      // An app can begin anew at once.
      for (let orders = 0; !isOver && orders < most; orders += 1) {
        session.send('Runtime.terminateExecution')
        await Promise.race([over, sleep(pause, undefined, { ref: false })])
      }
    })
    return { operations: {} }

    function isApp(id: string) {
      const frame = page.frame(id)
      return frame?.main === false && frame.origin() === 'null'
    }
  }
