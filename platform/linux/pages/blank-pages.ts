import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import { holdRequests } from '../engine/hold-requests.ts'
import type { Session } from '../engine/session.ts'
import type { ProfileFlags } from '../profiles/flags.ts'

/** A page of the engine's that waits for its first document. No other page has its name. */
export interface BlankPage {
  readonly target: string
  readonly context: string
  readonly session: Session
  readonly name: string
  readonly since: number
}

/** Somebody waits for a page. */
interface Order extends PromiseWithResolvers<BlankPage> {
  readonly partition: string | undefined
}

type TargetInfo = Protocol.Target.TargetInfo

/**
 * Where blank pages wait for a document that never comes, so that the app's first one has nothing to replace. Most of
 * those come from this computer too, and find their process ready.
 */
const waitingRoom = 'http://127.0.0.1/'

/** Whether a page that asks for this document is to go on waiting. */
export const isBlank = (url: string) => /^http:\/\/127\.0\.0\.1\/blank-page-\d+$/.test(url)

/** How long a page may take to appear before it is asked for again. */
const patience = 20_000
/**
 * How long a spare page goes on waiting for its document, in milliseconds. The engine takes it to be loading, and wakes 33
 * times a second to turn a wheel for it.
 */
const turning = 5000
/** After so many further pages, a name can't be mistaken for the one that had it. */
const fewNames = 50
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
  /** By the names that their pages will come with. */
  const orders = new Map<string, Order>()
  const spares = new Map<string | undefined, Promise<BlankPage | undefined>[]>()
  /** Of the pages that may be there. */
  const names = new Set<string>()
  let lastNumber = 0
  /** How many pages in a row ended before they were ready. */
  let stillborn = 0

  // Nobody lets these requests go on.
  engine.onUp((root) => holdRequests(root, { urlPattern: `${waitingRoom}blank-page-*` }))
  engine.onDown(() => {
    stillborn = 0
    for (const name of [...orders.keys()]) askAgain(name)
  })

  return {
    ready: flags,
    /** Fails when the engine stays off. */
    async take(partition: string | undefined): Promise<BlankPage> {
      const asked = performance.now()
      const page = await spares.get(partition)?.shift()
      return page && (await isThere(page, asked)) ? page : order(partition)
    },
    /** Sees to it that the next pages are there at once. */
    keepSpare(partition: string | undefined, count = 1) {
      const kept = spares.get(partition) ?? []
      spares.set(partition, kept)
      while (kept.length < count) {
        const spare = order(partition).catch(() => undefined)
        kept.push(spare)
        spare.then((page) => {
          setTimeout(() => kept.includes(spare) && page?.session.send('Page.stopLoading'), turning).unref()
        })
      }
    },
    /** Takes in a page that the engine opened, if it is one of these. */
    meet(info: TargetInfo, session: Session): boolean {
      const name = info.url.slice(waitingRoom.length)
      const order = orders.get(name)
      if (!order) return false
      orders.delete(name)
      session.onEnd(() => names.delete(name))
      order.resolve({
        target: info.targetId,
        context: info.browserContextId ?? '',
        session,
        name,
        since: performance.now(),
      })
      return true
    },
    /** A page got as far as its window, or ended before. */
    came(well: boolean) {
      stillborn = well ? 0 : stillborn + 1
      // An engine without pages is of no use: it starts anew, and stays off when that doesn't help.
      if (stillborn === mostStillborn) engine.root().then(closeEngine, () => {})
    },
  }

  function order(partition: string | undefined): Promise<BlankPage> {
    const order = { partition, ...Promise.withResolvers<BlankPage>() }
    void ask(order)
    return order.promise
  }

  async function ask(order: Order) {
    const name = newName()
    orders.set(name, order)
    try {
      // One that ended comes back by itself, on a computer short of something as soon as it can.
      if (engine.version()) await engine.root()
      const profile = await flags(order.partition)
      await engine.start(() => flags(order.partition))
      if (!orders.has(name)) return
      await engine.openPage([...profile, `--app=${waitingRoom}${name}`])
    } catch (error) {
      if (!orders.delete(name)) return
      log(`no page could be opened: ${(error as Error).message}`)
      return order.reject(error)
    }
    setTimeout(() => {
      if (!orders.has(name)) return
      log('the engine opened no page: asking once more')
      askAgain(name)
    }, patience).unref()
  }

  /** The same ones over and over: the engine keeps a note for each that it ever saw, and writes them all down each time. */
  function newName(): string {
    lastNumber = (lastNumber % (fewNames + names.size)) + 1
    const name = `blank-page-${lastNumber}`
    if (names.has(name)) return newName()
    names.add(name)
    return name
  }

  function askAgain(name: string) {
    const order = orders.get(name)
    orders.delete(name)
    if (order) void ask(order)
  }
}

/** One that has waited can have lost its process a moment ago. That of a new page is only being started. */
async function isThere({ session, since }: BlankPage, asked: number): Promise<boolean> {
  if (session.ended() || since > asked) return !session.ended()
  return session.send('Page.getFrameTree').then(
    () => true,
    () => false,
  )
}

const closeEngine = (root: Session) => void root.send('Browser.close')
