import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import type { ProfileFlags } from '../profiles/flags.ts'

/** A page of the engine's that shows nothing yet. No other page has its title. */
export interface BlankPage {
  readonly target: string
  readonly context: string
  readonly session: Session
  readonly title: string
}

/** Somebody waits for a page. */
interface Order extends PromiseWithResolvers<BlankPage> {
  readonly partition: string | undefined
}

type TargetInfo = Protocol.Target.TargetInfo

/** How long a page may take to appear before it is asked for again. */
const patience = 20_000
/** So many pages in a row that end before they are ready are no accident. */
const mostStillborn = 3

/** Gets blank pages from the engine, fast. */
export function createBlankPages({
  engine,
  flags,
  log,
}: {
  engine: Engine
  flags: ProfileFlags
  log: (line: string) => void
}) {
  /** By the titles that their pages will come with. */
  const orders = new Map<string, Order>()
  const spares = new Map<string | undefined, Promise<BlankPage | undefined>[]>()
  let lastTitle = 0
  /** How many pages in a row ended before they were ready. */
  let stillborn = 0

  engine.onDown(() => {
    stillborn = 0
    for (const title of [...orders.keys()]) askAgain(title)
  })

  return {
    /** Fails when the engine stays off. */
    async take(partition: string | undefined): Promise<BlankPage> {
      const page = await spares.get(partition)?.shift()
      return page && !page.session.ended() ? page : order(partition)
    },
    /** Sees to it that the next pages are there at once. */
    keepSpare(partition: string | undefined, count = 1) {
      const kept = spares.get(partition) ?? []
      spares.set(partition, kept)
      while (kept.length < count) kept.push(order(partition).catch(() => undefined))
    },
    /** Takes in a page that the engine opened, if it is one of these. */
    meet(info: TargetInfo, session: Session): boolean {
      const title = /^data:text\/html,<title>(.+)<\/title>$/.exec(info.url)?.[1] ?? ''
      const order = orders.get(title)
      if (!order) return false
      ready(info, session, title).then(
        (page) => {
          stillborn = 0
          orders.delete(title)
          order.resolve(page)
        },
        () => {
          stillborn += 1
          // An engine without pages is of no use: it starts anew, and stays off when that doesn't help.
          if (stillborn === mostStillborn) engine.root().then(closeEngine, () => {})
          // Perhaps with the engine, which is told of in a moment.
          else setTimeout(() => askAgain(title), 100).unref()
        },
      )
      return true
    },
  }

  function order(partition: string | undefined): Promise<BlankPage> {
    const order = { partition, ...Promise.withResolvers<BlankPage>() }
    void ask(order)
    return order.promise
  }

  async function ask(order: Order) {
    // Numbers, since the engine keeps a note for each title that it ever saw.
    lastTitle += 1
    const title = `page-${lastTitle}`
    orders.set(title, order)
    try {
      const profile = await flags(order.partition)
      await engine.start(() => flags(order.partition))
      if (!orders.has(title)) return
      await engine.openPage([...profile, `--app=data:text/html,<title>${title}</title>`])
    } catch (error) {
      if (!orders.delete(title)) return
      log(`no page could be opened: ${(error as Error).message}`)
      return order.reject(error)
    }
    setTimeout(() => {
      if (!orders.has(title)) return
      log('the engine opened no page: asking once more')
      askAgain(title)
    }, patience).unref()
  }

  function askAgain(title: string) {
    const order = orders.get(title)
    orders.delete(title)
    if (order) void ask(order)
  }
}

/** The page comes by its own address. */
const isThrough = `location.protocol === 'data:' && performance.getEntriesByType('navigation')[0]?.loadEventEnd > 0`

/** A page must have done with its first document: what it is told to load before that is lost. */
async function ready(info: TargetInfo, session: Session, title: string): Promise<BlankPage> {
  const stopped = new Promise<void>((done, fail) => {
    session.on('Page.frameStoppedLoading', () => done())
    session.onEnd(() => fail(new Error('The page ended.')))
  })
  stopped.catch(() => {}) // The page can end before anybody waits.
  session.send('Page.enable')
  session.send('Runtime.runIfWaitingForDebugger')
  // On a busy machine the page can be through before anybody hears of it, and nothing more is told.
  const { result } = await session
    .send('Runtime.evaluate', { expression: isThrough })
    .catch(() => ({ result: undefined }))
  if (!result?.value) await stopped
  return { target: info.targetId, context: info.browserContextId ?? '', session, title }
}

const closeEngine = (root: Session) => void root.send('Browser.close')
