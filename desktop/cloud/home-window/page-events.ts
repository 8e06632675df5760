import type { Clock } from '../../ground/clock.ts'
import { isSignInPage } from '../../places/switching/shown-page.ts'
import type { HomeWindow } from './home-window.ts'
import type { createNewerPage } from './newer-page.ts'

/** A sign-in page whose code is spent leads nowhere: the computer slept meanwhile, or the engine came back on it. */
const SIGN_IN_MS = 30_000

export interface PageEvent {
  /** A request of the page's was answered, its window shows a new document, or one didn't load. */
  readonly what: 'answered' | 'navigated' | 'failed'
  readonly url: string
  readonly status?: number
  readonly code?: number
}

/** What follows when the window's page tells something of the place on screen: the first row that fits. */
export function createPageEvents({
  home,
  newer,
  address,
  clock,
}: {
  home: Pick<HomeWindow, 'shown' | 'repair' | 'sentAway' | 'failed'>
  newer: Pick<ReturnType<typeof createNewerPage>, 'loaded'>
  /** The page's. */
  address: () => string
  clock: Clock
}) {
  let callOff = () => {}
  const hasCode = (url: string) => /[#&]code=/.test(new URL(url).hash)

  const rows: readonly {
    readonly what: PageEvent['what']
    readonly when?: (event: PageEvent) => boolean
    readonly run: (event: PageEvent) => unknown
  }[] = [
    {
      // A sign-in page is refused until it has given its code.
      what: 'answered',
      when: ({ status }) => status === 401 && !isSignInPage(address()),
      run: home.repair,
    },
    { what: 'navigated', when: ({ url }) => isSignInPage(url) && !hasCode(url), run: home.sentAway },
    { what: 'navigated', when: ({ url }) => isSignInPage(url), run: awaitSignIn },
    { what: 'navigated', run: ({ url }) => newer.loaded(new URL(url).origin) },
    { what: 'failed', run: ({ code, url }) => home.failed(code, url) },
  ]

  function awaitSignIn() {
    callOff = clock.after(SIGN_IN_MS, () => {
      if (isSignInPage(address())) home.failed()
    })
  }

  return {
    /** Answers whether something follows. Whatever another place's page tells is nobody's business here. */
    tell(event: PageEvent): boolean {
      if (event.what === 'navigated') callOff()
      if (URL.parse(event.url)?.origin !== home.shown()?.origin) return false
      const row = rows.find(({ what, when }) => what === event.what && (when?.(event) ?? true))
      void row?.run(event)
      return row !== undefined
    },
  }
}
