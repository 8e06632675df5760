import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'

/** Milliseconds before a page is opened for the session's sake alone, and before giving up. */
const patience = 250
const limit = 20_000

/** One partition's living pages. The engine takes commands about a session by way of any page in it. */
export function createLivePages({ openPage }: { openPage(): EnginePage }) {
  const pages = new Map<Session, EnginePage>()
  const waiting: (() => void)[] = []
  let helper: EnginePage | undefined

  async function there() {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    waiting.push(resolve)
    // Nearly always the app opens a page of its own at this very moment.
    const lonely = setTimeout(() => {
      helper ??= openPage()
    }, patience)
    const late = setTimeout(() => reject(new Error('the engine opened no page for this session')), limit)
    await promise.finally(() => {
      clearTimeout(lonely)
      clearTimeout(late)
    })
  }

  return {
    add(page: EnginePage, session: Session) {
      pages.set(session, page)
      session.onEnd(() => pages.delete(session))
      for (const done of waiting.splice(0)) done()
      if (!helper || page === helper) return
      helper.close()
      helper = undefined
    },
    /** The session of some page; opens one when there is none. */
    async any(): Promise<Session> {
      if (!pages.size) await there()
      const [session] = pages.keys()
      if (!session) throw new Error('the engine ended')
      return session
    },
    all: (): ReadonlyMap<Session, EnginePage> => pages,
  }
}

export type LivePages = ReturnType<typeof createLivePages>
