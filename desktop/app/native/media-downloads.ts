import { lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Desk } from '../../../platform/desk.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Download } from '../../../platform/profiles.ts'
import { toldError } from '../../ground/full-disk.ts'
import { isOurs } from '../../ground/temporary-folder.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { fittingName } from '../../pages/files/free-names.ts'
import { downloadableUrl, mediaCopyName, openableEnding, savedName } from './media-files.ts'

/** How long a download may take to begin and still be the menu's. */
const PENDING_MS = 60_000
const OPENED_COPY_MS = 24 * 60 * 60_000

export type MediaDownloads = ReturnType<typeof createMediaDownloads>

/**
 * Saves or opens what a page shows. The page itself downloads it, with its own sign-in; what arrives for an address that
 * was asked for here is then told apart from the page's other downloads.
 */
export function createMediaDownloads({
  desk,
  openFolder,
  saveFolder,
  t,
  now = Date.now,
  log,
}: {
  desk: Pick<Desk, 'ask' | 'openPath'>
  /** Holds the copies that are opened in other apps. */
  openFolder: string
  saveFolder: () => string
  t: NativeText
  now?: () => number
  log: (line: string) => void
}) {
  /** By address, without its fragment: requests leave that out. */
  const asked = new Map<string, { readonly mode: 'save' | 'open'; readonly at: number }>()
  const withoutFragment = (url = '') => url.replace(/#.*/s, '')

  return {
    /** Has the page download an address; false when it can't. */
    start(page: Page, url: string, mode: 'save' | 'open'): boolean {
      if (!downloadableUrl(url)) return false
      asked.set(withoutFragment(url), { mode, at: now() })
      try {
        page.download(url)
        return true
      } catch (error) {
        asked.delete(withoutFragment(url))
        logged(error)
        return false
      }
    },
    /** Takes a download that was asked for here; false for any other. */
    claim(download: Download): boolean {
      const url = withoutFragment(download.urls[0])
      const request = asked.get(url)
      asked.delete(url)
      if (!request || now() - request.at > PENDING_MS) return false
      try {
        if (request.mode === 'open') open(download)
        else download.proposeTo(join(saveFolder(), fittingName(saveFolder(), savedName(download))))
      } catch (error) {
        download.cancel()
        logged(error)
        warn('native.context.openFailed', toldError(error, t))
      }
      return true
    },
  }

  function open(download: Download) {
    const ending = openableEnding(download)
    if (!ending) {
      download.cancel()
      return warn('native.context.cannotOpen')
    }
    download.saveTo(join(folderOfItsOwn(), mediaCopyName(download.name, ending)))
    void download.ended.then(async ({ state, path }) => {
      if (state !== 'completed') return
      const reason = await desk.openPath(path).catch((error: Error) => error.message)
      if (reason) warn('native.context.openFailed', reason)
    })
  }

  function folderOfItsOwn(): string {
    const found = lstatSync(openFolder, { throwIfNoEntry: false })
    if (found && !isOurs(found)) return mkdtempSync(`${openFolder}-`)
    if (!found) mkdirSync(openFolder, { mode: 0o700 })
    sweep()
    return mkdtempSync(join(openFolder, 'm-'))
  }

  function sweep() {
    for (const name of readdirSync(openFolder).filter((each) => each.startsWith('m-'))) {
      const copy = join(openFolder, name)
      try {
        if (now() - statSync(copy).mtimeMs > OPENED_COPY_MS) rmSync(copy, { recursive: true })
      } catch {
        // In use, or gone already: the next time will do.
      }
    }
  }

  function logged(error: unknown) {
    log(`context menu download failed: ${(error as Error).message}`)
  }

  function warn(key: string, detail = '') {
    const buttons = [t('native.common.ok')]
    const box = { kind: 'warning', message: t(key), buttons, ...(detail && { detail: detail.slice(0, 300) }) } as const
    desk.ask(box).catch(() => {})
  }
}
