import type { Desk } from '../../../platform/desk.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { PermissionRequest, Profiles } from '../../../platform/profiles.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { desktopViewerErrorPage } from '../../app/main-window/error-pages.ts'
import { windowBackground } from '../../app/main-window/window-chrome.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { letGoOfKeys } from './let-go-of-keys.ts'
import { REPLACED } from './load-in-pane.ts'
import { desktopViewerUrl, isViewerAddress, sameDesktopViewerOrigin } from './viewer-address.ts'
import { desktopViewerPermissionAllowed } from './viewer-permissions.ts'

/** In memory alone: nobody is signed in there at the next launch. */
const PARTITION = 'marlzelk-desktop-viewer'
const [TITLE_LENGTH, CONTEXT_LENGTH] = [80, 120]
/** A person who waits for longer wants to see what they wait for. */
const UNSEEN_MS = 5_000

/** The one viewer that is open. */
interface Viewer {
  readonly window: AppWindow
  /** The page that opened it. */
  readonly owner: Page
  readonly contextId: string | null
}

/**
 * The desktop of another computer, in a window of its own: the pages that some services have for it sign the person in only
 * where they have the whole window.
 */
export function createDesktopViewer({
  windows,
  profiles,
  desk,
  icon,
  t,
  language,
  clock = realClock,
}: {
  windows: Pick<Windows, 'make' | 'dark'>
  profiles: Pick<Profiles, 'get'>
  desk: Pick<Desk, 'openLink'>
  icon: Picture
  t: NativeText
  language: () => string
  clock?: Clock
}) {
  let viewer: Viewer | undefined

  return {
    /** Answers before anything has loaded. */
    open(owner: AppWindow | undefined, rawUrl: unknown, rawTitle: unknown, rawContextId: unknown): true {
      if (!owner?.alive()) throw new Error('The Marlzelk window is unavailable')
      const url = desktopViewerUrl(rawUrl)
      const title = (typeof rawTitle === 'string' && rawTitle.trim().slice(0, TITLE_LENGTH)) || undefined
      const contextId = typeof rawContextId === 'string' ? rawContextId.slice(0, CONTEXT_LENGTH) : null

      const earlier = viewer
      viewer = undefined
      earlier?.window.close()
      if (earlier && earlier.contextId !== contextId) tell(earlier, false)

      const window = makeWindow(owner, title ?? t('native.viewer.fallbackTitle'))
      const opened = { window, owner: owner.page, contextId }
      viewer = opened
      window.on('closed', () => {
        if (viewer !== opened) return
        viewer = undefined
        tell(opened, false)
      })
      tell(opened, true)
      show(window, url)
      return true
    },

    /** Only for the page that knows which one is open. */
    close(rawContextId: unknown): boolean {
      const contextId = typeof rawContextId === 'string' ? rawContextId : null
      if (contextId !== (viewer?.contextId ?? null)) return false
      viewer?.window.close()
      return true
    },

    state: () => ({ open: viewer !== undefined, contextId: viewer?.contextId ?? null }),
  }

  function tell({ owner, contextId }: Viewer, open: boolean) {
    if (owner.alive()) owner.send('desktop-viewer:state', { open, contextId })
  }

  function makeWindow(parent: AppWindow, title: string): AppWindow {
    const window = windows.make({
      title,
      box: { width: 1220, height: 820 },
      least: { width: 760, height: 520 },
      parent,
      hidden: true,
      icon,
      colour: windowBackground(windows.dark()),
      partition: PARTITION,
    })
    window.on('page-title', ({ refuse }) => refuse())
    const callOff = clock.after(UNSEEN_MS, reveal)
    const off = window.on('painted', reveal)
    window.on('closed', callOff)
    return window

    /** With the keyboard: what the person types next is meant for the other desktop. */
    function reveal() {
      callOff()
      off()
      window.show()
      window.focus()
      window.page.focus()
    }
  }

  function show({ page }: AppWindow, url: URL) {
    const { origin, href } = url
    const may = (request: PermissionRequest) =>
      desktopViewerPermissionAllowed(request.name, request.url || page.url(), origin)
    profiles.get(PARTITION).setPermissions({ ask: may, check: may })

    const openOutside = (target: string) => {
      if (isViewerAddress(target)) desk.openLink(target).catch(() => {})
    }
    page.opening(({ url: target }) => {
      openOutside(target)
      return 'refuse'
    })
    page.guard(({ url: target, frame, redirect }) => {
      // Its server may lead it on, as when it signs the person in.
      if (!frame.main || redirect || sameDesktopViewerOrigin(target, origin)) return true
      openOutside(target)
      return false
    })
    page.on('failed', ({ main, code, url: failed, text }) => {
      if (!main || code === REPLACED || failed.startsWith('data:')) return
      const message = /ERR_CERT/.test(text)
        ? t('native.connect.certificate', { host: url.host })
        : t('native.viewer.noResponse') + (text && ` (${text})`)
      page.load(desktopViewerErrorPage(message, href, { t, lang: language() })).catch(() => {})
    })
    letGoOfKeys(page)
    page.load(href).catch(() => {})
  }
}
export type DesktopViewer = ReturnType<typeof createDesktopViewer>
