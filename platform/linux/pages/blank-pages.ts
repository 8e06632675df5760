import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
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

type TargetInfo = Protocol.Target.TargetInfo
type Taker = PromiseWithResolvers<BlankPage>

interface Stock {
  readonly partition: string | undefined
  /** Stays blank: further pages are opened from it, which is ten times as fast as starting the engine once more. */
  seed?: BlankPage | undefined
  /** Ready for whoever comes next. */
  spare?: Promise<BlankPage | undefined> | undefined
  /** The start of the engine that is to bring a page; only the latest counts. */
  start?: object | undefined
  /** Its first page, which was handed out as the engine brought it: that saves the start a moment. */
  first?: BlankPage
  /** Wait for a page. */
  takers: Taker[]
  /** Wait for a page that the seed was told to open. */
  promised: Taker[]
}

/** How long a page may take to appear before it is asked for again. */
const patience = 20_000
/** So many pages in a row that end before they are ready are no accident. */
const mostStillborn = 3
/** How long the first page is asked to open the next one. Whatever it shows may hang. */
const askingTime = 5000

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
  const stocks = new Map<string | undefined, Stock>()
  const started = new Map<string, Stock>()
  /** The engine was first started for a page of this one, and always comes back with it. */
  let firstStock: Stock | undefined
  /** How many pages in a row ended before they were ready. */
  let stillborn = 0

  engine.onDown(() => {
    stillborn = 0
    for (const stock of stocks.values()) {
      dropSeed(stock)
      stock.start = undefined
      if (stock === firstStock) awaitPage(stock, engine.root)
      else supply(stock)
    }
  })

  return {
    /** Fails when the engine stays off. */
    async take(partition: string | undefined): Promise<BlankPage> {
      const stock = stockOf(partition)
      const { spare } = stock
      stock.spare = undefined
      const page = await spare
      return page && !page.session.ended() ? page : order(stock)
    },
    /** Sees to it that the next page is there at once. */
    keepSpare(partition: string | undefined) {
      const stock = stockOf(partition)
      stock.spare ??= order(stock).catch(() => undefined)
    },
    /** Takes in a page that the engine opened, if it is one of these. */
    meet(info: TargetInfo, session: Session): boolean {
      const tag = /^data:text\/html,<title>(.+)<\/title>$/.exec(info.url)?.[1]
      const begun = tag && started.get(tag)
      if (begun) {
        const { start } = begun
        ready(info, session, tag).then(
          (page) => {
            stillborn = 0
            arrived(begun, page)
          },
          () => {
            if (begun.start === start) begun.start = undefined
            stillborn += 1
            // An engine without pages is of no use: it starts anew, and stays off when that doesn't help.
            if (stillborn === mostStillborn) engine.root().then(closeEngine, () => {})
            supplySoon(begun)
          },
        )
        return true
      }
      const stock = [...stocks.values()].find(({ seed, first }) =>
        [seed?.target, first?.target].includes(info.openerId ?? ''),
      )
      const taker = stock?.promised.shift()
      if (!stock || !taker) return false
      ready(info, session, `blank-${randomUUID()}`).then(taker.resolve, () => {
        stock.takers.unshift(taker)
        supplySoon(stock)
      })
      return true
    },
  }

  function stockOf(partition: string | undefined): Stock {
    const stock = stocks.get(partition) ?? { partition, takers: [], promised: [] }
    stocks.set(partition, stock)
    return stock
  }

  function order(stock: Stock): Promise<BlankPage> {
    const taker: Taker = Promise.withResolvers()
    stock.takers.push(taker)
    supply(stock)
    return taker.promise
  }

  function supply(stock: Stock) {
    if (!stock.takers.length) return
    const { seed } = stock
    if (!seed) return void openFromFirst(stock).then((opens) => opens || start(stock))
    const asking = stock.takers.splice(0)
    for (const taker of asking) {
      stock.promised.push(taker)
      seed.session.send('Runtime.evaluate', { expression: openBlank, userGesture: true })
    }
    after(patience, () => {
      if (stock.seed !== seed || !asking.some((taker) => stock.promised.includes(taker))) return
      log('the engine opened no further page: starting afresh')
      seed.session.send('Page.close')
      dropSeed(stock)
      supply(stock)
    })
  }

  function dropSeed(stock: Stock) {
    stock.seed = undefined
    stock.takers.unshift(...stock.promised.splice(0))
  }

  /**
   * Before there is a seed, a page that the app wrote itself, such as a startup screen, can open the next one. Starting
   * the engine a second time for it takes far longer.
   */
  async function openFromFirst(stock: Stock): Promise<boolean> {
    const { first } = stock
    if (!first || first.session.ended() || stock.start || stock.takers.length !== 1) return false
    const [taker] = stock.takers.splice(0) as [Taker]
    stock.promised.push(taker)
    const opened = await Promise.race([
      inOwnWorld(first, `location.protocol === 'data:' && (${openBlank}, true)`).catch(() => false),
      sleep(askingTime, false, { ref: false }),
    ])
    // Pages are all alike: one fewer comes, so one taker waits again.
    const takeBack = () => void stock.takers.unshift(...stock.promised.splice(0, 1))
    if (!opened) takeBack()
    else
      after(patience, () => {
        if (!stock.promised.includes(taker)) return
        takeBack()
        start(stock)
      })
    return opened
  }

  function start(stock: Stock) {
    if (stock.start) return
    const tag = `page-${randomUUID()}`
    started.set(tag, stock)
    awaitPage(stock, async (isLatest) => {
      const page = [...(await flags(stock.partition)), `--app=data:text/html,<title>${tag}</title>`]
      if (!firstStock) {
        firstStock = stock
        return engine.start(page)
      }
      await engine.root()
      if (isLatest()) engine.openWith(page)
    })
  }

  /** `begin` settles once the engine is up and knows what to open, and fails when it stays off. */
  async function awaitPage(stock: Stock, begin: (isLatest: () => boolean) => Promise<unknown>) {
    const own = {}
    const isLatest = () => stock.start === own
    stock.start = own
    try {
      await begin(isLatest)
    } catch (error) {
      if (!isLatest()) return
      log(`no page could be opened: ${(error as Error).message}`)
      stock.start = undefined
      for (const taker of stock.takers.splice(0)) taker.reject(error)
      return
    }
    after(patience, () => {
      if (!isLatest()) return
      log('the engine opened no page when started again: trying once more')
      stock.start = undefined
      supply(stock)
    })
  }

  function arrived(stock: Stock, page: BlankPage) {
    stock.start = undefined
    if (!stock.first && stock.takers.length === 1) {
      stock.first = page
      return stock.takers.pop()?.resolve(page)
    }
    // A start that was given up can bring its page after all.
    if (stock.seed) page.session.send('Page.close')
    else stock.seed = page
    page.session.onEnd(() => {
      if (stock.seed !== page) return
      dropSeed(stock)
      supplySoon(stock)
    })
    supply(stock)
  }

  /** A page ended, perhaps with the engine, which is then told of in a moment. */
  function supplySoon(stock: Stock) {
    after(100, () => supply(stock))
  }
}

/** The first page alone comes by its own address; all others wait to be let go. */
const isThrough = `location.protocol === 'data:' && performance.getEntriesByType('navigation')[0]?.loadEventEnd > 0`
const openBlank = `void window.open('about:blank', '', 'noopener,popup,width=800,height=600')`

/** Runs it where the page's own scripts have changed nothing. */
async function inOwnWorld({ session }: BlankPage, expression: string): Promise<boolean> {
  const { frameTree } = await session.send('Page.getFrameTree')
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
  })
  const { result } = await session.send('Runtime.evaluate', { expression, contextId, userGesture: true })
  return result.value === true
}

/** A page must have done with its first blank document: what it is told to load before that is lost. */
async function ready(info: TargetInfo, session: Session, title: string): Promise<BlankPage> {
  const stopped = new Promise<void>((done, fail) => {
    session.on('Page.frameStoppedLoading', () => done())
    session.onEnd(() => fail(new Error('The page ended.')))
  })
  stopped.catch(() => {}) // The page can end before anybody waits.
  session.send('Page.enable')
  session.send('Runtime.runIfWaitingForDebugger')
  // On a busy machine the engine's first page is through before anybody hears of it, and nothing more is told.
  const { result } = await session
    .send('Runtime.evaluate', { expression: isThrough })
    .catch(() => ({ result: undefined }))
  if (!result?.value) await stopped
  await session.send('Runtime.evaluate', { expression: `document.title = '${title}'` })
  return { target: info.targetId, context: info.browserContextId ?? '', session, title }
}

const closeEngine = (root: Session) => void root.send('Browser.close')

function after(time: number, run: () => void) {
  setTimeout(run, time).unref()
}
