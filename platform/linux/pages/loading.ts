import type { Emitter } from '../../emitter.ts'
import type { PageEvents } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import { isBlank } from './blank-pages.ts'
import type { createFrames } from './frames.ts'
import { LoadError } from './load-error.ts'

interface Asked {
  readonly url: string
  readonly promise: Promise<void>
  resolve(): void
  reject(error: LoadError): void
  /** The engine's id of the document it leads to, once the engine has answered. */
  document?: string | undefined
  answered: boolean
  /** The engine has been told of it. */
  sent?: boolean
  /** The page that is to be left has set out for elsewhere since. */
  crossed?: boolean
  /** Counts how often the engine was told to load it. */
  attempts: number
  /** That document is on screen, or was. */
  begun: boolean
  /** Why there is an error page instead. */
  reason?: string | undefined
}

/** Loads of one page, and its events in the order they are promised. */
export function createLoading({
  events,
  frames,
  session,
}: {
  events: Emitter<PageEvents>
  frames: ReturnType<typeof createFrames>
  /**
   * Waits for the page's body. "free": no earlier load is still waiting for its server, which keeps the page from answering.
   * "kept": the page has ended the load to go elsewhere itself.
   */
  session: (how?: 'free' | 'kept') => Promise<Session>
}) {
  const busy = new Set<string>()
  let shown = { document: '', finished: false }
  let asked: Asked | undefined
  /** What the app last wanted here: a page whose process ends before it shows anything has lost its load by then. */
  let wanted = ''
  /** The engine's page behind this one has shown nothing yet. */
  let isNew = true
  let loading = false
  /** A step back would lead behind the app's last load: to a page it left, or the blank one that each page begins as. */
  let leadsBack = false
  /** What waits until it is known why an error page is shown. */
  let held: (() => void)[] | undefined

  return {
    loading: () => loading,
    /** The load that the engine has yet to begin, if any. */
    waiting: () => (asked?.answered === false ? asked : undefined),
    load,
    follow(from: Session, kind: 'page' | 'frame') {
      from.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
        if (isBlank(url)) return
        const frame = frames.get(frameId)
        const inPlace = navigationType === 'sameDocument' || navigationType === 'historySameDocument'
        if (frame) tell('started', { url, frame, inPlace })
      })
      from.on('Page.frameRequestedNavigation', ({ frameId }) => {
        if (frames.isMain(frameId) && asked?.sent && !asked.answered) asked.crossed = true
      })
      const begun = new Set<string>()
      from.on('Page.frameStartedLoading', ({ frameId }) => {
        if (!asked && frames.isMain(frameId) && !frames.main.url()) return // still blank
        if (kind === 'frame') begun.add(frameId)
        busy.add(frameId)
        loading = true
      })
      from.on('Page.frameStoppedLoading', ({ frameId }) => quiet([frameId]))
      from.on('Page.frameDetached', ({ frameId, reason }) => {
        if (reason === 'remove') quiet([frameId])
      })
      if (kind === 'page') followMain(from)
      else from.onEnd(() => quiet(begun))
    },
    /** The page's process ended. */
    crashed() {
      release()
      // A load that the engine has yet to answer began after that, and goes on in a new process.
      if (asked?.answered) drop('net::ERR_FAILED')
      quiet(busy)
    },
    /** The engine ended. What was shown, or asked for, is loaded again as soon as there is a new one. */
    lost() {
      release()
      busy.clear()
      const url = frames.main.url() || wanted
      if (asked) go(asked)
      else if (url) load(url)
    },
    /** The page is gone for good. */
    end: () => drop('net::ERR_ABORTED'),
  }

  function load(url: string): Promise<void> {
    const free = !asked || asked.answered
    drop('net::ERR_ABORTED')
    const load: Asked = { url, answered: false, attempts: 0, begun: false, ...Promise.withResolvers<void>() }
    load.promise.catch(() => {})
    asked = load
    wanted = url
    loading = true
    go(load, free ? 'free' : undefined)
    return load.promise
  }

  async function go(load: Asked, how?: 'free' | 'kept') {
    const attempt = load.attempts + 1
    Object.assign(load, { answered: false, sent: false, crossed: false, attempts: attempt, begun: false })
    const isLatest = () => asked === load && load.attempts === attempt
    let body: Session | undefined
    try {
      body = await session(how)
      // A document that nobody is asked for can be there before a new process tells of any.
      if (isNew && load.url.startsWith('data:')) await body.send('Page.enable')
      if (!isLatest()) return
      load.sent = true
      const answer = body.send('Page.navigate', { url: load.url })
      // A new page stands still until it knows where to.
      body.send('Runtime.runIfWaitingForDebugger')
      const { loaderId, errorText, isDownload } = await answer
      if (!isLatest()) return
      // After a press in it, a page goes first with the engine: it could keep the person for as long as it likes.
      if (errorText === 'net::ERR_ABORTED' && load.crossed && !isDownload) return void go(load, 'kept')
      answered(load, loaderId, errorText)
    } catch {
      // Where the engine has ended, `lost` goes on with it.
      if (!isLatest() || body?.ended()) return
      const error = new LoadError(load.url, body ? 'net::ERR_INVALID_URL' : 'net::ERR_FAILED')
      tell('failed', error)
      settle(error)
      quiet([])
    }
  }

  function answered(load: Asked, document: string | undefined, reason: string | undefined) {
    Object.assign(load, { answered: true, begun: shown.document === document, document, reason })
    if (reason === 'net::ERR_ABORTED') drop(reason)
    // A place within the document on screen, or one that came before this answer.
    else if (!reason && (!document || (load.begun && shown.finished))) settle()
    quiet([])
  }

  function followMain(from: Session) {
    isNew = true
    from.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      isNew = false
      if (asked) leadsBack = true
      dropSteps(from)
      release()
      for (const id of busy) if (!frames.isMain(id)) busy.delete(id)
      shown = { document: frame.loaderId, finished: false }
      if (asked?.document === frame.loaderId) asked.begun = true
      const url = frames.main.url()
      if (frame.unreachableUrl) explain(from, url)
      tell('navigated', { url })
    })
    from.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frames.isMain(frameId)) tell('navigated-in-page', { url })
    })
    from.on('Page.domContentEventFired', () => {
      dropSteps(from)
      tell('document-ready', undefined)
    })
    from.on('Page.loadEventFired', () => {
      dropSteps(from)
      shown.finished = true
      inTurn(() => {
        events.emit('finished', undefined)
        // The document asked for may have led on to another one before it was complete.
        if (asked?.begun) settle()
      })
    })
  }

  /** The engine refuses for as long as a document is on its way, and this one may still be. */
  function dropSteps(from: Session) {
    if (!leadsBack) return
    from.send('Page.resetNavigationHistory').then(
      () => {
        leadsBack = false
      },
      () => {},
    )
  }

  /** Tells why there is an error page, before anything else is told about it. */
  function explain(from: Session, url: string) {
    if (asked?.reason && asked.document === shown.document) return failed(url, asked.reason, asked)
    const waiting: (() => void)[] = []
    held = waiting
    // The person may go on before the reason is known.
    const load = asked?.sent ? asked : undefined
    const off = from.on('Page.domContentEventFired', async () => {
      off()
      const { result } = await from
        .send('Runtime.evaluate', { expression: 'loadTimeDataRaw.errorCode' })
        .catch(() => ({ result: { value: '' } }))
      if (held !== waiting) return
      waiting.unshift(() => failed(url, String(result.value ?? ''), load))
      release()
    })
  }

  /** `load`: the one that it ends, if any. */
  function failed(url: string, reason: string, load: Asked | undefined) {
    const error = new LoadError(url, reason)
    tell('failed', error)
    if (load === asked) settle(error)
  }

  function tell<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]) {
    inTurn(() => events.emit(name, detail))
  }

  function inTurn(run: () => void) {
    if (held) held.push(run)
    else run()
  }

  function release() {
    const waiting = held ?? []
    held = undefined
    for (const run of waiting) run()
  }

  /** These frames load no more. */
  function quiet(ids: Iterable<string>) {
    for (const id of ids) busy.delete(id)
    inTurn(() => {
      if (!loading || busy.size || (asked && !asked.answered)) return
      loading = false
      drop('net::ERR_ABORTED')
      events.emit('stopped', undefined)
    })
  }

  function drop(reason: string) {
    if (asked) settle(new LoadError(asked.url, reason))
  }

  function settle(error?: LoadError) {
    const load = asked
    asked = undefined
    if (error) load?.reject(error)
    else load?.resolve()
  }
}
