import type { Engine } from '../../engine/engine.ts'
import { endBusyPage } from '../../engine/held-pages.ts'
import type { Feature } from '../feature.ts'
import { ownWorld } from './own-world.ts'

/** In characters. The engine is busy with the longest that it takes for ten seconds. */
const longest = 100_000

/** So often within so many milliseconds a page may change its address, or else all of them together be so long. */
const moment = 5000
const most = { changes: 5, signs: 1_000_000 }

/**
 * Keeps pages from addresses that are far too long, and ends one that gives itself long ones without end: the person's
 * keys and choices would wait until the engine is done with them.
 */
export const longAddresses =
  ({ engine }: { engine: Pick<Engine, 'pid'> }) =>
  (): Feature => ({
    operations: {},
    prepare(session) {
      let recent = { since: 0, changes: 0, signs: 0 }
      let ending = false
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: ownWorld,
        runImmediately: true,
        source: stayShort,
      })
      // A frame in a process of its own, such as an app in a chat, ends alone.
      session.on('Page.navigatedWithinDocument', async ({ url }) => {
        const now = performance.now()
        if (now - recent.since > moment) recent = { since: now, changes: 0, signs: 0 }
        recent.changes += 1
        recent.signs += url.length
        if (recent.changes <= most.changes || recent.signs <= most.signs || ending) return
        ending = true
        await endBusyPage(engine, session)
        ending = false
      })
    },
  })

/** Heard before the page's own scripts could keep it from being. A file in an address may be long. */
const stayShort = /* js */ `navigation.addEventListener('navigate', (event) => {
  const { url } = event.destination
  if (url.length > ${longest} && url.startsWith('http')) event.preventDefault()
})`
