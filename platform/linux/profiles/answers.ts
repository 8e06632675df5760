import type { Off } from '../../events.ts'
import type { Page } from '../../pages.ts'
import type { Profile } from '../../profiles.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import type { LivePages } from './live-pages.ts'
import { createRequestedDocuments } from './requested-documents.ts'

type Heard = Parameters<Parameters<Profile['onAnswered']>[1]>[0]

/** Listens to a partition's network, but only once somebody wants to know: each request costs some messages. */
export function createAnswers({
  pages,
  cookiesSet,
  heard,
}: {
  pages: LivePages
  cookiesSet(): void
  /** Told of each answer that a page at this address got. */
  heard(page: string, answer: { readonly url: string; readonly headers: object }): void
}) {
  const listeners = new Set<{ path: string; run(answer: Heard): void }>()
  const listening = new WeakSet<Session>()
  const documents = createRequestedDocuments()
  let wanted = false

  function listen(page: EnginePage, session: Session) {
    if (listening.has(session)) return
    listening.add(session)
    // Nobody asks for bodies here, so none are kept.
    session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
    session.on('Network.responseReceived', ({ response }) => {
      tell(page, response.url, response.status)
      if (page.alive()) heard(page.url(), response)
    })
    session.on('Network.requestWillBeSent', ({ redirectResponse }) => {
      if (redirectResponse) tell(page, redirectResponse.url, redirectResponse.status)
    })
    session.on('Network.responseReceivedExtraInfo', ({ headers }) => {
      if ('set-cookie' in headers || 'Set-Cookie' in headers) cookiesSet()
    })
    documents.follow(session)
  }

  function tell(page: Page, url: string, status: number) {
    if (!listeners.size || !url.startsWith('https:')) return
    const path = new URL(url).pathname
    for (const { path: start, run } of listeners) if (path.startsWith(start)) run({ url, status, page })
  }

  function want() {
    if (wanted) return
    wanted = true
    for (const [session, page] of pages.all()) listen(page, session)
  }

  return {
    want,
    prepare(page: EnginePage, session: Session) {
      if (wanted) listen(page, session)
    },
    on(path: string, run: (answer: Heard) => void): Off {
      want()
      const listener = { path, run }
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    takeSource: documents.take,
  }
}
