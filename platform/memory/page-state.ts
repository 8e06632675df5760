import { createEmitter, type Emitter } from '../emitter.ts'
import type { EditAction, Frame, Navigation, Opening, OpeningAnswer, Page, PageEvents, PageOptions } from '../pages.ts'
import { createBridge } from './bridge.ts'
import { createDebugger } from './debugger.ts'
import { askedBy, createFrame } from './frames.ts'
import type { createHub } from './hub.ts'
import { createLoading } from './loading.ts'
import type { MemorySession } from './profiles.ts'

interface PageStateNeeds {
  readonly hub: ReturnType<typeof createHub>
  readonly session: MemorySession
  readonly page: () => Page
}

/** One that the app asked for; a replaced misspelling is its new word. */
export type Edit = EditAction | { readonly word: string }

export type PageState = ReturnType<typeof createPageState>

/** What a page's two sides have in common: the app's, which is a `Page`, and the one within. */
export function createPageState(id: number, firstOptions: PageOptions, { hub, session, page }: PageStateNeeds) {
  const events: Emitter<PageEvents> = createEmitter()
  let options = firstOptions
  const bridge = createBridge({ hub, page, bridge: () => (options.scripts === false ? undefined : options.bridge) })
  const guards = new Set<{ allows(navigation: Navigation): boolean }>()
  const frames = new Set<{ url: string }>()
  const now = {
    alive: true,
    crashed: false,
    url: '',
    title: '',
    opening: (_request: Opening): OpeningAnswer => 'refuse',
    answerScript: (_script: string): unknown => undefined,
  }
  const main = createFrame(`${id}.0`, () => now.url)
  const allows = (navigation: Navigation) => [...guards].every((guard) => guard.allows(navigation))

  /** A request of the page's; `from` is the frame whose script makes it. */
  function request(url: string, init: RequestInit, from?: Frame): Promise<Response> {
    const headers = new Headers(init.headers)
    for (const [name, value] of Object.entries(askedBy(from, url))) headers.set(name, value)
    return session.fetch(url, { ...init, headers }, page())
  }

  return {
    id,
    get options() {
      return options
    },
    /** Adds what its new owner wants of a page that another page opened. */
    adopt(wanted: PageOptions) {
      options = { ...wanted, ...firstOptions }
    },
    session,
    events,
    bridge,
    guards,
    frames,
    now,
    main,
    allows,
    request,
    debug: createDebugger(),
    scripts: [] as string[],
    edits: [] as Edit[],
    loading: createLoading({
      main,
      events,
      fetch: (url, signal) => request(url, { signal, redirect: 'manual' }),
      mayRedirect: allows,
      rename(url) {
        now.url = url
      },
      show(url) {
        Object.assign(now, { url, title: '', crashed: false })
        for (const frame of frames) frame.url = ''
        frames.clear()
        bridge.renew()
      },
    }),
  }
}
