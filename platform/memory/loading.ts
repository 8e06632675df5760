import type { Emitter } from '../emitter.ts'
import { LoadError } from '../linux/pages/load-error.ts'
import type { Frame, PageEvents } from '../pages.ts'
import { nextTurn } from './turns.ts'

/** A page's loads: one at a time, each told in the order in which an engine tells it. */
export function createLoading({ main, events, fetch, mayRedirect, rename, show }: LoadingNeeds) {
  let under: AbortController | undefined

  return {
    loading: () => under !== undefined,

    load(url: string): Promise<void> {
      under?.abort()
      const own = new AbortController()
      under = own
      const load = go(url, own)
      load.catch(() => {}) // Whoever doesn't wait for a load isn't troubled by its failure.
      return load
    },

    moveWithin(url: string) {
      rename(url)
      events.emit('navigated-in-page', { url })
      void end(under)
    },

    /** Ends what is under way, as a closing page or a dying process does. */
    stop() {
      under?.abort()
      under = undefined
    },
  }

  /** Settles when the page is complete; "stopped" comes a turn later. */
  async function go(url: string, own: AbortController): Promise<void> {
    const { signal } = own
    try {
      await turn(signal)
      const inPlace = url.includes('#') && bare(url) === bare(main.url())
      events.emit('started', { url, frame: main, inPlace })
      if (inPlace) {
        rename(url)
        events.emit('navigated-in-page', { url })
      } else await appear(await arrive(url, signal), signal)
      void end(own)
    } catch (error) {
      const failure = signal.aborted ? new LoadError(url, 'ERR_ABORTED') : asLoadError(url, error)
      void (failure.code === -3 ? end(own) : explain(failure, own))
      throw failure
    }
  }

  async function appear(url: string, signal: AbortSignal) {
    await turn(signal)
    show(url)
    events.emit('navigated', { url })
    await turn(signal)
    events.emit('document-ready', undefined)
    await turn(signal)
    events.emit('finished', undefined)
  }

  /** Shows an error page in the place of what didn't load. */
  async function explain(failure: LoadError, own: AbortController) {
    events.emit('failed', failure)
    await appear(failure.url, own.signal).catch(() => {})
    await end(own)
  }

  async function end(own: AbortController | undefined) {
    await nextTurn()
    if (under !== own) return
    under = undefined
    events.emit('stopped', undefined)
  }

  /** The address at the end of all redirects. */
  async function arrive(url: string, signal: AbortSignal): Promise<string> {
    if (!URL.canParse(url)) throw new LoadError(url, 'ERR_INVALID_URL')
    events.emit('asked', { url })
    let address = url
    for (let hops = 0; hops < 20; hops += 1) {
      const response = await fetch(address, signal)
      const next = response.headers.get('location')
      if (!next) return address
      address = new URL(next, address).href
      if (!mayRedirect({ url: address, frame: main, redirect: true })) throw new LoadError(url, 'ERR_ABORTED')
    }
    throw new LoadError(url, 'ERR_TOO_MANY_REDIRECTS')
  }
}

const bare = (url: string) => url.replace(/#.*/, '')

async function turn(signal: AbortSignal) {
  await nextTurn()
  signal.throwIfAborted()
}

/** What a test's own answer threw is kept as the cause. */
const asLoadError = (url: string, cause: unknown) =>
  cause instanceof LoadError ? cause : Object.assign(new LoadError(url, 'ERR_FAILED'), { cause })

interface LoadingNeeds {
  readonly main: Frame
  readonly events: Emitter<PageEvents>
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>
  readonly mayRedirect: (navigation: { url: string; frame: Frame; redirect: true }) => boolean
  /** The document on screen has this address from now on. */
  readonly rename: (url: string) => void
  /** A new document is on screen. */
  readonly show: (url: string) => void
}
