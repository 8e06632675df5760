const APP_LINK_PREFIX = 'marlzelk://app/'
const LOCAL_APP_ID = /^la_[A-Za-z0-9_-]{16}$/
const LINK_REST = /^([^/?#]+)\/?(\?window=1)?$/
const MAX_LINK = 256
const RETRY_MS = 500
const MAX_PENDING = 20

interface AppLink {
  readonly id: string
  /** A launcher's link: the app opens in a window of its own. */
  readonly window: boolean
}

/** The one check of every id that ends up in a script, a command line or a file name. */
export const validAppId = (value: unknown): value is string => typeof value === 'string' && LOCAL_APP_ID.test(value)

export function appLink(id: string): string {
  if (!validAppId(id)) throw new Error('invalid app id')
  return APP_LINK_PREFIX + id
}

export const launcherLink = (id: string) => `${appLink(id)}?window=1`

export function parseAppLink(value: unknown): AppLink | null {
  if (typeof value !== 'string' || value.length > MAX_LINK) return null
  const link = value.trim()
  if (link.slice(0, APP_LINK_PREFIX.length).toLowerCase() !== APP_LINK_PREFIX) return null
  const [, id, window] = LINK_REST.exec(link.slice(APP_LINK_PREFIX.length)) ?? []
  return validAppId(id) ? { id, window: Boolean(window) } : null
}

export const appLinkFromCommandLine = (argv: unknown): AppLink | null =>
  (Array.isArray(argv) ? argv : []).map(parseAppLink).find((link) => link !== null) ?? null

const laterOnce = (run: () => void, ms: number) => void setTimeout(run, ms).unref()

/** Holds launchers' links until their apps' windows can open. */
export function createAppLaunches({ later = laterOnce }: { later?: (run: () => void, ms: number) => void } = {}) {
  const pending: string[] = []
  let opener: ((id: string) => boolean) | undefined
  let retrying = false

  const fromUrl = (value: unknown) => {
    const link = parseAppLink(value)
    if (!link?.window) return false
    // The app that is opened last decides which workspace stays.
    const earlier = pending.indexOf(link.id)
    if (earlier !== -1) pending.splice(earlier, 1)
    if (pending.length < MAX_PENDING) pending.push(link.id)
    flush()
    return true
  }

  return {
    fromUrl,
    fromArgs: (argv: unknown) => (Array.isArray(argv) ? argv : []).filter(fromUrl).length > 0,
    /** The opener answers false while the app's window can't open yet. */
    attach(open: (id: string) => boolean) {
      opener = open
      flush()
    },
    pending: () => [...pending],
  }

  function flush() {
    while (opener && pending[0] !== undefined) {
      if (!opener(pending[0])) return retry()
      pending.shift()
    }
  }

  function retry() {
    if (retrying) return
    retrying = true
    later(() => {
      retrying = false
      flush()
    }, RETRY_MS)
  }
}
