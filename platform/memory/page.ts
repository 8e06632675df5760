import { living } from '../linux/windows/living.ts'
import type { Page } from '../pages.ts'
import type { Picture, Pictures } from '../pictures.ts'
import type { createFocus } from './focus.ts'
import type { PageState } from './page-state.ts'

export interface PageNeeds {
  readonly focus: ReturnType<typeof createFocus>
  readonly pictures: Pictures
  readonly copyPicture: (picture: Picture) => void
}

/** The app's side of a page. */
export function createPage(state: PageState, { focus, pictures, copyPicture }: PageNeeds): Page {
  const { now, main, events, session, bridge, guards, loading, debug } = state
  const blank = (width: number, height: number) =>
    pictures.fromPixels(new Uint8Array(width * height * 4).fill(255), { width, height })
  let zoom = 1

  const page: Page = living<Page>('page', {
    id: state.id,
    main,
    alive: () => now.alive,
    url: () => now.url,
    title: () => now.title,
    loading: loading.loading,
    focused: () => focus.at() === page,
    focus: () => focus.give(page),
    load: loading.load,
    reload() {
      if (now.url) loading.load(now.url).catch(() => {})
    },
    async run(script) {
      if (now.crashed) throw new Error('the page has crashed')
      state.scripts.push(script)
      return now.answerScript(script)
    },
    send: (channel, ...values) => bridge.send(channel, values),
    hear: bridge.hear,
    guard(allows) {
      const guard = { allows }
      guards.add(guard)
      return () => void guards.delete(guard)
    },
    opening(rule) {
      now.opening = rule
    },
    download: (url) => void session.download(url, page),
    capture: async ({ width, height } = { x: 0, y: 0, width: 800, height: 600 }) => blank(width, height),
    copyPictureAt: () => copyPicture(blank(1, 1)),
    keepFrom() {},
    edit: (action) => void state.edits.push(action),
    replaceMisspelling: (word) => void state.edits.push({ word }),
    zoom: () => zoom,
    setZoom(factor) {
      zoom = factor
      events.emit('zoomed', undefined)
    },
    countNote: () => true,
    debug: debug.debug,
    close() {
      now.alive = false
      loading.stop()
      debug.end('target closed')
      if (focus.at() === page) focus.give(undefined)
      events.emit('destroyed', undefined)
    },
    on: events.on,
  })
  focus.onMoved(({ from, to }) => {
    if (from === page) events.emit('blur', undefined)
    if (to === page) events.emit('focus', undefined)
  })
  return page
}
