import { setTimeout as sleep } from 'node:timers/promises'
import type { Engine } from '../../engine/engine.ts'
import type { Session } from '../../engine/session.ts'
import type { EnginePage } from '../engine-page.ts'

/** A site may show so many notes at once, and one more each time so many milliseconds have passed. */
const most = 20
const apart = 5000
/** After so many in a row that weren't shown, a page does it on purpose. Others never learn that some were too many. */
const tooMany = 50
/** For how many milliseconds one that goes on may show none at all. */
const rest = 10_000
/** A page's first moments belong to itself. Some never have all that they load. */
const drawing = 1000

const notes = { service: 'notifications' } as const

/**
 * Silences a site for a while that notifies the person faster than anybody reads: nothing else would be left in their
 * desktop's corner. The notes of its workers go past this process, so the engine is asked to tell of them.
 */
export function createNoteLimit({ engine, page }: { engine: Pick<Engine, 'root'>; page: EnginePage }) {
  const sites = new Map<string, { left: number; at: number; refused: number }>()
  const silenced = new Set<string>()
  let context = ''
  page.onBody((body) => {
    context = body.context
  })

  /** Whether this site may show one more. After more refusals in a row than it is allowed, it is silenced. */
  function take(site: string, allowed: number): boolean {
    const now = performance.now()
    const { left, at, refused } = sites.get(site) ?? { left: most, at: now, refused: 0 }
    const free = Math.min(most, left + (now - at) / apart)
    const may = free >= 1
    sites.set(site, { left: may ? free - 1 : free, at: now, refused: may ? 0 : refused + 1 })
    if (!may && refused >= allowed && !silenced.has(site)) silence(site).catch(() => {})
    return may
  }

  async function silence(origin: string) {
    const browserContextId = context
    const permission = { name: 'notifications' }
    silenced.add(origin)
    try {
      const root = await engine.root()
      await root.send('Browser.setPermission', { permission, setting: 'denied', origin, browserContextId })
      await sleep(rest, undefined, { ref: false })
      await root.send('Browser.resetPermissions', { browserContextId })
    } finally {
      silenced.delete(origin)
    }
  }

  return {
    take: () => take(siteOf(page), tooMany),
    watch(session: Session) {
      let watching = false
      session.on('BackgroundService.backgroundServiceEventReceived', ({ backgroundServiceEvent: { origin } }) => {
        // Otherwise the engine would keep what they said.
        session.send('BackgroundService.clearEvents', notes)
        const site = siteOf(page)
        if (URL.parse(origin)?.origin === site) take(site, 0)
      })
      session.on('Page.frameNavigated', async ({ frame }) => {
        if (watching || frame.parentId) return
        watching = true
        await sleep(drawing, undefined, { ref: false })
        watching = page.alive() && siteOf(page).startsWith('http')
        if (!watching) return
        session.send('BackgroundService.setRecording', { ...notes, shouldRecord: true })
        session.send('BackgroundService.startObserving', notes)
      })
    },
  }
}

const siteOf = (page: EnginePage) => URL.parse(page.url())?.origin ?? ''
