import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { PageOptions } from '../../pages.ts'
import type { Surfaces } from '../display/surface.ts'
import type { Engine } from '../engine/engine.ts'
import { endBarrenEngine, endJammedEngine } from '../engine/held-pages.ts'
import type { Session } from '../engine/session.ts'
import type { BlankPage, createBlankPages } from './blank-pages.ts'
import type { Body, EnginePages, Prepare } from './engine-page.ts'
import { createOpenings } from './openings.ts'
import { createPage, type KeptPage, type MakeFeature } from './page.ts'
import { retire } from './retire.ts'
import { beginWorker, endWorkers } from './site-workers.ts'

/** How long no further page must have loaded before a spare one is readied. */
const quiet = 1000
/** How long a page may stand still because of a window that it opened. */
const patience = 2000
/** How often a page that gives way looks whether others load. What they have loaded takes a moment to show. */
const makingWay = 50
/** How long it lets them go first at most. */
const longestWay = 2000

type TargetInfo = Protocol.Target.TargetInfo

/** All pages of the app, each with an engine's page behind it. */
export function createPages({
  engine,
  surfaces,
  blanks,
  partitionFor = (partition) => partition,
  features,
  log,
}: {
  engine: Engine
  surfaces: Surfaces
  blanks: ReturnType<typeof createBlankPages>
  /** Whose storage an address has, in a page of this partition. */
  partitionFor?: (partition: string | undefined, url: string) => string | undefined
  features: readonly MakeFeature[]
  log: (line: string) => void
}): EnginePages {
  const kept = new Map<number, KeptPage>()
  const byTarget = new Map<string, KeptPage>()
  /** Blank pages on their way into a window of the app's. */
  const coming = new Set<string>()
  /** Pages that are being closed, and the engine's context that each is in. */
  const closing = new Map<string, string>()
  const preparers: Prepare[] = []
  const openings = createOpenings({
    make,
    welcome,
    closeTarget,
    log,
  })
  let lastId = 0
  let spare: NodeJS.Timeout | undefined
  /** The page that a spare one waits for. */
  let lastStopped: KeptPage | undefined

  engine.onUp((root) => {
    const met = new Set<string>()
    /** Pages that others opened, and that may close themselves. */
    const opened = new Set<string>()
    root.on('Target.attachedToTarget', (attached) => {
      const { sessionId, targetInfo } = attached
      if (targetInfo.type === 'service_worker') return beginWorker(root, attached, kept)
      // A further session of a page, such as its debugger's, is somebody else's.
      if (targetInfo.type !== 'page' || met.has(targetInfo.targetId)) return
      met.add(targetInfo.targetId)
      const session = root.below(sessionId)
      // Its process ended. Unless it was closed, the engine usually knows how, and says that it crashed.
      session.on('Inspector.detached', () => {
        session.send('Target.getTargetInfo').then(
          () => endBarrenEngine(engine),
          () => {},
        )
      })
      if (blanks.meet(targetInfo, session)) return
      const opener = byTarget.get(targetInfo.openerId ?? '')
      if (opener) {
        opened.add(targetInfo.targetId)
        return openings.meet(opener, targetInfo, session)
      }
      if (!targetInfo.url.startsWith('devtools:')) return openings.meetStray(targetInfo, session)
    })
    root.on('Target.targetDestroyed', async ({ targetId }) => {
      met.delete(targetId)
      const context = closing.get(targetId)
      closing.delete(targetId)
      if (context) endWorkers(root, context, kept)
      const page = byTarget.get(targetId)
      const mayClose = opened.delete(targetId) || page?.page.options.driven === true
      // Its pages are there again once the next engine is.
      if (page && !context && (await isEnding(root, mayClose))) return
      byTarget.delete(targetId)
      if (page && coming.delete(targetId)) embodyAgain(page)
      else if (page?.page.alive() && !mayClose) comeBack(page)
      else page?.end()
    })
    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (status === 'failed to launch') endBarrenEngine(engine)
      const page = byTarget.get(targetId)
      const isBlank = page?.page.alive() && !page.page.url()
      if (page?.hasBody() && !isBlank) return page.crashed(status, errorCode)
      // It shows nothing yet, so another one does as well. This one may have lost what it was to begin each document with.
      coming.delete(targetId)
      byTarget.delete(targetId)
      closeTarget(targetId)
      page?.lost()
      if (page) embodyAgain(page)
    })
    const filter = [{ type: 'page' }]
    root.send('Target.setDiscoverTargets', { discover: true, filter })
    root.send('Target.setAutoAttach', {
      ...{ autoAttach: true, waitForDebuggerOnStart: true, flatten: true },
      filter: [...filter, { type: 'service_worker' }],
    })
  })
  engine.onDown(() => {
    const lost = [...byTarget.values()]
    byTarget.clear()
    for (const page of lost) {
      page.lost()
      embody(page)
    }
  })

  return {
    open({ adopt, ...options }) {
      const adopted = adopt && kept.get(adopt.id)
      if (adopted) {
        adopted.adopt(options)
        return adopted.page
      }
      const page = make(options)
      embody(page)
      return page.page
    },
    all: () => [...kept.values()].map(({ page }) => page),
    ofTarget: (target) => byTarget.get(target)?.page,
    prepare: (run) => void preparers.push(run),
  }

  function make(options: PageOptions): KeptPage {
    lastId += 1
    const page = createPage({
      id: lastId,
      options,
      features,
      partitionFor,
      close: (body) => body && closeBody(body),
      ready: blanks.ready,
      replaceBody(old, how) {
        byTarget.delete(old.target)
        if (how === 'hangs') {
          closeTarget(old.target)
          void endJammedEngine(engine, () => page.page.alive() && page.page.loading())
        }
        page.lost()
        if (how === 'elsewhere') retire(page, old, { engine, close: () => closeBody(old) })
        embody(page)
      },
    })
    kept.set(lastId, page)
    page.page.on('destroyed', () => kept.delete(page.page.id))
    // Once the person has left a site, its worker has nothing more to tell them.
    page.page.onBody(({ session, context }) => {
      let shown = URL.parse(page.page.url())?.origin
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.parentId) return
        const left = shown
        shown = URL.parse(frame.url)?.origin
        if (left?.startsWith('http') && left !== shown) endWorkersOf(context)
      })
    })
    page.page.on('stopped', () => {
      // One that loads over and over must not keep menus and boxes from opening at once.
      if (lastStopped === page) return
      lastStopped = page
      clearTimeout(spare)
      spare = setTimeout(() => {
        lastStopped = undefined
        blanks.keepSpare(undefined)
      }, quiet).unref()
    })
    return page
  }

  async function embody(page: KeptPage) {
    let blank: BlankPage
    let partition: string | undefined
    try {
      if (page.page.options.givesWay) await giveWay(page)
      // Most pages are told their first address as soon as they are made.
      else await undefined
      if (!page.page.alive()) return
      partition = page.wanted()
      blank = await blanks.take(partition)
    } catch (error) {
      return page.fail(error as Error)
    }
    const { target, context, session, name } = blank
    if (!page.page.alive()) return closeTarget(target)
    begin(page, target, session, partition)
    coming.add(target)
    const surface = await surfaces.claim(name)
    coming.delete(target)
    blanks.came(true)
    give(page, { target, context, session, surface })
  }

  async function giveWay(page: KeptPage) {
    await engine.root()
    // On a slow computer everybody takes longer, as this start did until now.
    const up = performance.now()
    const pace = Math.min(up, longestWay)
    const othersLoad = () => [...kept.values()].some((other) => other !== page && other.page.loading())
    for (let calmSince = up; page.page.alive(); ) {
      await sleep(makingWay, undefined, { ref: false })
      const now = performance.now()
      if (othersLoad()) calmSince = now
      if (now - calmSince > pace / 2 || now - up > pace) break
    }
    // Whoever comes next is to find one too.
    if (page.page.alive()) blanks.keepSpare(page.page.options.partition, 2)
  }

  /** Only the person closes a window. Its page could end the app with it, by a script, and again at each start. */
  function comeBack(page: KeptPage) {
    // Before it counts as crashed, which would call off the person's way to another place.
    page.lost()
    page.crashed('crashed', 0)
    embody(page)
  }

  function embodyAgain(page: KeptPage) {
    if (!page.page.alive()) return
    blanks.came(false)
    embody(page)
  }

  function give(page: KeptPage, body: Body) {
    // A body that ended with the engine is being replaced.
    if (body.session.ended()) return
    if (page.page.alive()) page.settle(body)
    else closeTarget(body.target)
  }

  /** Takes in a page that another one opened. Its opener stands still until this one goes on. */
  async function welcome(
    page: KeptPage,
    { targetId: target, browserContextId: context = '' }: TargetInfo,
    session: Session,
    taken: unknown,
  ) {
    begin(page, target, session, page.wanted())
    const goOn = () => session.send('Runtime.runIfWaitingForDebugger')
    const limit = setTimeout(goOn, patience).unref()
    const tag = `page-${randomUUID()}`
    session.send('Runtime.evaluate', { expression: `document.title = '${tag}'` })
    const surface = await surfaces.claim(tag)
    session.send('Runtime.evaluate', { expression: `document.title = ''` })
    give(page, { target, context, session, surface })
    await taken
    clearTimeout(limit)
    goOn()
  }

  function begin(page: KeptPage, target: string, session: Session, partition: string | undefined) {
    byTarget.set(target, page)
    page.begin(target, partition)
    prepare(page, session, 'page')
  }

  function prepare(page: KeptPage, session: Session, kind: 'page' | 'frame') {
    page.prepare(session, kind)
    openings.follow(page, session)
    for (const run of preparers) run(page.page, session, kind)
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type } }) => {
      const below = session.below(sessionId)
      if (type === 'iframe') prepare(page, below, 'frame')
      below.send('Runtime.runIfWaitingForDebugger')
      if (type === 'worker') session.send('Target.detachFromTarget', { sessionId })
    })
    // Its workers stand still at their start too, whether they are told of or not.
    const filter = [{ type: 'iframe' }, { type: 'worker' }]
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
  }

  function endWorkersOf(context: string) {
    engine.root().then(
      (root) => endWorkers(root, context, kept),
      () => {},
    )
  }

  /**
   * Told to end by somebody else, an engine first closes all its pages, as if they had closed themselves. It waits for each
   * that is busy, so that others still being there says something only of a page that may do so.
   */
  async function isEnding(root: Session, mayClose: boolean): Promise<boolean> {
    const { targetInfos } = await root.send('Target.getTargets').catch(() => ({ targetInfos: [] }))
    if (root.ended()) return true
    if (mayClose && targetInfos.some(({ type }) => type === 'page')) return false
    const ended = new Promise<boolean>((done) => root.onEnd(() => done(true)))
    return Promise.race([ended, sleep(patience, false, { ref: false })])
  }

  function closeBody({ target, context }: Body) {
    closing.set(target, context)
    closeTarget(target)
  }

  function closeTarget(targetId: string) {
    engine.root().then(
      (root) => void root.send('Target.closeTarget', { targetId }),
      () => {},
    )
  }
}
