import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Page } from '../../../platform/pages.ts'
import type { Download } from '../../../platform/profiles.ts'
import type { Tab } from './browsers.ts'
import type { ServerLine } from './server-line.ts'

/** Saves what a tab downloads into its browser's folder, by a name that says nothing, and tells the server how it gets on. */
export function createDownloads({
  tabOf,
  line,
}: {
  tabOf: (page: Page | undefined) => Tab | undefined
  line: ServerLine
}) {
  return async (download: Download) => {
    const tab = tabOf(download.page)
    if (!tab) return download.cancel()
    const { browser } = tab
    const guid = randomUUID()
    const about = { op: 'download', browser: browser.id, tab: tab.id, guid } as const
    download.saveTo(join(browser.downloads, guid))
    browser.items.set(guid, download)
    line.post({ ...about, state: 'begin', url: download.urls.at(-1) ?? '', name: download.name })
    let sizes = { received: 0, total: 0 }
    download.onProgress((got) => {
      sizes = got
      line.post({ ...about, state: 'inProgress', ...sizes })
    })
    const { state, path } = await download.ended
    browser.items.delete(guid)
    const end = state === 'completed' ? ({ state, path } as const) : ({ state: 'canceled' } as const)
    line.post({ ...about, ...end, ...sizes })
  }
}
