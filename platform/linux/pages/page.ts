import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'
import type { GoneReason, OpeningAnswer, Page, PageEvents, PageOptions } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import { isLoopback } from '../profiles/loopback.ts'
import type { Body, EnginePage } from './engine-page.ts'
import type { Feature, FeatureHost } from './feature.ts'
import { createFrames } from './frames.ts'
import { createLoading } from './loading.ts'

export type MakeFeature = (host: FeatureHost) => Feature
/** How many milliseconds a page that is to be left may take to say that it is there. */
const patience = 1500
/** How many it may take to make way for one of this computer. */
const leavePatience = 5000

type OpeningRule = Parameters<Page['opening']>[0]

/** A page as `createPages` keeps it: the page itself, and what befalls it. */
export type KeptPage = ReturnType<typeof createPage>

/** One page. Its body is given to it a moment later, and again when the engine had to be started anew. */
export function createPage({
  id,
  options: firstOptions,
  features,
  partitionFor,
  close,
  ready,
  replaceBody,
}: {
  id: number
  options: PageOptions
  features: readonly MakeFeature[]
  /** Whose storage an address has, in a page of this partition. */
  partitionFor: (partition: string | undefined, url: string) => string | undefined
  /** Ends the engine's page behind it. */
  close: (body: Body | undefined) => void
  /** Fails where a partition can't be had, as on a full disk. */
  ready: (partition: string | undefined) => Promise<unknown>
  /** Gets it another engine's page. The old one ends at once if it hangs, and else once the new one is to be seen. */
  replaceBody: (old: Body, how: 'hangs' | 'elsewhere') => void
}) {
  const heard = createEmitter<PageEvents>()
  const events: typeof heard = { ...heard, emit: (name, detail) => alive && heard.emit(name, detail) }
  const bodies = createEmitter<{ body: Body }>()
  const frames = createFrames(id)
  const loading = createLoading({ events, frames, session: sessionToLoadIn })
  let options = firstOptions
  let partition = options.partition
  /** For what is to be loaded. */
  let wanted = partition
  /** Whether its last body was in another one. */
  let isElsewhere = false
  let body: Body | undefined
  let next = Promise.withResolvers<Body>()
  let alive = true
  let focused = false
  let title = ''
  let rule: OpeningRule | undefined
  next.promise.catch(() => {})
  events.on('navigated', () => {
    title = ''
  })

  const core = {
    id,
    main: frames.main,
    get options() {
      return options
    },
    partition: () => partition,
    alive: () => alive,
    on: events.on,
    url: () => living(frames.main.url),
    title: () => living(() => title),
    loading: () => living(loading.loading),
    isAsked: (url: string) => bare(URL.parse(loading.waiting()?.url ?? '')?.href ?? '') === bare(url),
    focused: () => living(() => focused),
    focus: () => living(() => whenThere(({ surface }) => surface.focus())),
    load(url: string) {
      const loaded = living(() => {
        wanted = partitionFor(options.partition, url)
        return loading.load(url)
      })
      void makeWay(url)
      return loaded
    },
    reload: (how?: 'past-cache') =>
      living(() => whenThere(({ session }) => void session.send('Page.reload', { ignoreCache: how === 'past-cache' }))),
    run: (script: string) => living(async () => run((await next.promise).session, script)),
    opening(made: OpeningRule) {
      living(() => {
        rule = made
      })
    },
    close() {
      living(() => close(body))
      end()
    },
    session: async () => (await next.promise).session,
    surface: async () => (await next.promise).surface,
    frame: frames.get,
    hasSite: frames.hasSite,
    shows: frames.shows,
    onBody(run: (body: Body) => void): Off {
      if (body) run(body)
      return bodies.on('body', run)
    },
  }
  const page = core as unknown as EnginePage
  const host: FeatureHost = { page, events, living: () => living(() => {}) }
  const made = features.map((make) => make(host))
  for (const { operations } of made) Object.defineProperties(core, Object.getOwnPropertyDescriptors(operations))

  return {
    page,
    /** Adds what its new owner wants of a page that another page opened. */
    adopt(wanted: PageOptions) {
      options = { ...wanted, ...firstOptions }
    },
    /** Asks the page's rule about a window that it wants. */
    askOpening: (url: string, frame: string): OpeningAnswer =>
      rule?.({ url, frame: frames.get(frame) ?? frames.main }) ?? 'refuse',
    prepare(session: Session, kind: 'page' | 'frame') {
      frames.follow(session)
      loading.follow(session, kind)
      if (options.scripts === false) session.send('Emulation.setScriptExecutionDisabled', { value: true })
      for (const feature of made) feature.prepare?.(session, kind)
      // Only now, since what was left still runs for a moment, and is judged by where it came from.
      if (kind === 'page' && isElsewhere) frames.leave()
    },
    /** Before the first command goes to a new body. */
    begin(target: string, itsPartition: string | undefined) {
      isElsewhere = partition !== itsPartition
      partition = itsPartition
      frames.begin(target)
    },
    settle(given: Body) {
      body = given
      const { surface, session } = given
      surface.onFocus((now) => {
        if (!alive || body !== given || now === focused) return
        focused = now
        events.emit(now ? 'focus' : 'blur', undefined)
      })
      surface.onTitle(() => readTitle(session))
      session.on('Page.domContentEventFired', () => readTitle(session))
      next.resolve(given)
      bodies.emit('body', given)
    },
    /** The partition that its next body is to be in. */
    wanted: () => wanted,
    hasBody: () => body !== undefined,
    crashed(status: string, exitCode: number) {
      events.emit('gone', { reason: reasons[status] ?? 'crashed', exitCode })
      loading.crashed()
    },
    /** The engine ended: the page waits for its next body. */
    lost() {
      if (!body) return
      body = undefined
      next = Promise.withResolvers()
      next.promise.catch(() => {})
      loading.lost()
    },
    end,
    /** No engine will come back. */
    fail: (error: Error) => next.reject(error),
  }

  function living<Answer>(run: () => Answer): Answer {
    if (!alive) throw new Error('The page is gone.')
    return run()
  }

  function end() {
    if (!alive) return
    alive = false
    loading.end()
    next.reject(new Error('The page is gone.'))
    heard.emit('destroyed', undefined)
  }

  /** A page that hangs can't even be left: the next document may want the same process. */
  async function sessionToLoadIn(how?: 'free' | 'kept'): Promise<Session> {
    const asked = await next.promise
    const to = wanted
    // What is shown stays until then, and for good where that fails.
    if (partition !== to)
      await ready(to).catch((error) => {
        if (wanted === to) wanted = partition
        throw error
      })
    if (!alive || body !== asked) return asked.session
    if (partition !== wanted || how === 'kept') replaceBody(asked, 'elsewhere')
    else if (how === 'free' && frames.main.url() && !(await answers(asked.session)) && alive && body === asked)
      replaceBody(asked, 'hangs')
    return asked.session
  }

  /**
   * A page can also hang as it is left, which looks just like a server that takes its time. One on this computer
   * doesn't, so for its sake the old page is ended.
   */
  async function makeWay(url: string) {
    const [old, load] = [body, loading.waiting()]
    if (!old || !frames.main.url() || !isLoopback(URL.parse(url)?.hostname ?? '')) return
    await new Promise((settle) => setTimeout(settle, leavePatience).unref())
    if (alive && body === old && load && loading.waiting() === load) replaceBody(old, 'hangs')
  }

  function whenThere(run: (body: Body) => void) {
    next.promise.then(run, () => {})
  }

  async function readTitle(session: Session) {
    if (!frames.main.url()) return
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.title' }).catch(() => gone)
    if (!alive || typeof result.value !== 'string' || result.value === title) return
    title = result.value
    events.emit('title', title)
  }
}

async function answers(session: Session): Promise<boolean> {
  const answered = session.send('Runtime.evaluate', { expression: '0' }).then(
    () => true,
    () => true,
  )
  const tooLate = new Promise<boolean>((settle) => setTimeout(settle, patience, false).unref())
  return Promise.race([answered, tooLate])
}

/** As requests have it. */
const bare = (url: string) => url.replace(/#.*/s, '')

/** By what the engine calls them. */
const reasons: Readonly<Record<string, GoneReason>> = {
  normal: 'clean-exit',
  killed: 'killed',
  oom: 'out-of-memory',
  'oom killed': 'out-of-memory',
  'failed to launch': 'launch-failed',
}

const gone = { result: { value: undefined } }

async function run(session: Session, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value
}
