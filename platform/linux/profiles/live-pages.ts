import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'

type Commands = ProtocolMapping.Commands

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

  async function any(): Promise<Session> {
    if (!pages.size) await there()
    const [session] = pages.keys()
    if (!session) throw new Error('the engine ended')
    return session
  }

  function rest() {
    helper?.close()
    helper = undefined
  }

  return {
    add(page: EnginePage, session: Session) {
      pages.set(session, page)
      session.onEnd(() => pages.delete(session))
      for (const done of waiting.splice(0)) done()
      if (page !== helper) rest()
    },
    /** Nothing more is asked for now, so the page that was opened for the session's sake alone can go. */
    rest,
    /** Asks by way of some page; opens one when there is none. One that closes meanwhile takes the answer along. */
    async send<Method extends keyof Commands>(
      method: Method,
      ...params: Commands[Method]['paramsType']
    ): Promise<Commands[Method]['returnType']> {
      const page = await any()
      return page.send(method, ...params).catch(async (error) => {
        if (!page.ended()) throw error
        return (await any()).send(method, ...params)
      })
    },
    all: (): ReadonlyMap<Session, EnginePage> => pages,
  }
}

export type LivePages = ReturnType<typeof createLivePages>
