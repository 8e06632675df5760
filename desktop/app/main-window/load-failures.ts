import type { Desk } from '../../../platform/desk.ts'
import type { LoadFailure, Page } from '../../../platform/pages.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { webOrigin } from '../../ground/web-origin.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { PlaceOnScreen, RemotePlace } from './place-on-screen.ts'

/** Replaced by a newer load. */
const SUPERSEDED = -3
/** It answered with an error, and nothing to show. */
const ONLY_REFUSED = -379
/** Servers and proxies that were sent too much say one of these. */
const TOO_MUCH = [400, 413, 431]
/**
 * A window that is still empty waits no longer for a server that says nothing; the engine would for minutes. The startup
 * screen stands for it until then.
 */
const EMPTY_MS = 8_000
/** A load that is over shows something by then, if anything. */
const SHOWING_MS = 1_000

/** The status by which a page is what a server in trouble, or the proxy before it, says in place of its own. */
export async function troubleOf(page: Page): Promise<number | undefined> {
  const status = await statusOf(page)
  return status >= 500 ? status : undefined
}

const statusOf = (page: Page): Promise<number> =>
  page.run(`performance.getEntriesByType('navigation')[0]?.responseStatus`).then(Number, () => 0)

/**
 * Brings the person back to this computer when the place on screen can't be reached, and says why. Answers the function
 * that does so, for failures that the page itself doesn't report.
 */
export function handleLoadFailures(
  window: AppWindow,
  {
    place,
    localOrigin,
    localPageFailed,
    unreachableCause,
    isTaken,
    dropOthersCookies,
    online,
    desk,
    clock = realClock,
    t,
    log,
  }: {
    place: PlaceOnScreen
    localOrigin: () => string
    localPageFailed: () => void
    /** What the hosted service says of a Cloud that doesn't answer. */
    unreachableCause: (origin: string) => string | undefined
    /** Whether another program of this computer has the address of a server. */
    isTaken: (origin: string) => Promise<boolean>
    /** What others had the window keep for a place's whole domain: it may refuse whatever comes with that. */
    dropOthersCookies: (origin: string) => Promise<unknown>
    online: () => boolean
    desk: Desk
    clock?: Clock
    t: NativeText
    log: Log
  },
) {
  /** Where the window is going, until it is known what became of that. */
  let ahead: string | undefined
  const failed = ({ main, code, url, text }: LoadFailure) => {
    if (!main || code === SUPERSEDED) return
    // Told here, it isn't told again as a load that ended without a page.
    if (ahead && webOrigin(ahead) === webOrigin(url)) ahead = undefined
    if (url.startsWith(`${localOrigin()}/`)) localPageFailed()
    const remote = place.remote()
    if (!remote || webOrigin(url) !== remote.origin || place.takesFailure({ url, code })) return
    log(`remote server unreachable (${text}); back to Local`)
    if (code === ONLY_REFUSED) letNextGoWithout(remote.origin)
    void tell(remote, text)
    place.showThisComputer()
  }
  const letNextGoWithout = (origin: string) => void dropOthersCookies(origin).catch(() => {})
  async function tell(place: RemotePlace, text: string) {
    const { name, origin } = place
    const changed = (await isTaken(origin)) && t('native.home.serverChanged', { name })
    const reason = changed || (unreachableCause(origin) ?? whyUnreached(place, text))
    await desk.ask(
      {
        kind: 'warning',
        message: t('native.dialog.unreachable.title', { name }),
        detail: t('native.dialog.unreachable.detail', { reason }),
        buttons: [t('native.common.ok')],
      },
      window,
    )
  }
  function whyUnreached({ name, origin, ssh }: RemotePlace, text: string): string {
    // The app itself keeps a page from its server, too, as while the way there is closed.
    const isOff = /INTERNET_DISCONNECTED/.test(text)
    if (ssh) return t(`native.sshLaunch.reason.${isOff || /REFUSED/.test(text) ? 'down' : 'noServer'}`, { name })
    if (isOff && !online()) return t('native.connect.offline')
    return t(`native.connect.${/ERR_CERT/.test(text) ? 'certificate' : 'unreachable'}`, { host: new URL(origin).host })
  }
  window.page.on('failed', failed)
  tellOfTrouble()
  tellOfNothing()
  let callOff = () => {}
  const off = window.page.on('asked', ({ url }) => {
    // Another load has taken its place, and has a time of its own.
    callOff()
    callOff = clock.after(EMPTY_MS, () => {
      const isEmpty = window.alive() && !window.page.url()
      if (isEmpty && place.remote()) failed({ url, main: true, code: -118, text: 'ERR_CONNECTION_TIMED_OUT' })
    })
  })
  // From then on the person is asked before a slow server is left. The window is empty again for a moment whenever its page
  // makes way for another place's.
  window.page.on('navigated', () => {
    callOff()
    off()
  })
  return failed

  /**
   * Only a window that opens with a server in trouble goes elsewhere: whoever is there already may be waiting for it.
   */
  function tellOfTrouble() {
    const { page } = window
    let isFirst = true
    page.on('document-ready', async () => {
      const url = page.url()
      const opens = isFirst
      isFirst = false
      const status = await statusOf(page)
      const origin = webOrigin(url)
      if (!origin || origin === localOrigin()) return
      if (TOO_MUCH.includes(status)) letNextGoWithout(origin)
      if (!(status >= 500)) return
      if (opens) failed({ url, main: true, code: 0, text: `HTTP ${status}` })
      else place.takesFailure({ url, code: 0 })
    })
  }

  /** A place can answer without a page: with a file, or with nothing. The engine doesn't call that a failure. */
  function tellOfNothing() {
    const { page } = window
    page.on('started', ({ url, frame, inPlace }) => {
      if (frame.main && !inPlace) ahead = url
    })
    page.on('navigated', () => {
      ahead = undefined
    })
    page.on('stopped', () => {
      const url = ahead
      if (!url) return
      clock.after(SHOWING_MS, () => {
        if (!window.alive() || ahead !== url || page.loading()) return
        ahead = undefined
        // The place's own page may well save a file, and a page that the person has left may have begun one more load.
        const there = [webOrigin(url), place.remote()?.origin ?? localOrigin()]
        if (!there.includes(webOrigin(page.url()))) failed({ url, main: true, code: -324, text: 'ERR_EMPTY_RESPONSE' })
      })
    })
  }
}
