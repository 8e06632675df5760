import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { OpeningAnswer, PageOptions } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import type { KeptPage } from './page.ts'
import { scriptWorlds } from './script-worlds.ts'

type TargetInfo = Protocol.Target.TargetInfo

interface Wish {
  readonly url: string
  /** The engine puts it into a browser window, beside others and under a toolbar, unless the page asked for a window. */
  readonly asTab: boolean
  /** The page keeps a hold on what it opens. */
  readonly linked: boolean
  readonly session: Session
  readonly at: number
}

/** A link that the person pressed with Ctrl, Shift or the middle button. */
interface Pressed extends Wish {
  readonly opener: KeptPage
  readonly frame: string
}

interface Answered {
  readonly url: string
  readonly answer: OpeningAnswer
}

/**
 * Has every window that a page opens by script come as one of its own, without a toolbar. The page goes on holding the
 * true window it opened.
 */
const ownWindows = `{
  window.open = new Proxy(window.open, {
    apply: (open, self, [url, name, features]) =>
      Reflect.apply(open, self, [url, name, features ? features + ',popup' : 'popup']),
  })
}`

/**
 * Passing on a right uses up the press that it takes, and nobody is there to get it. A frame that may open no windows would
 * keep the press that the app lent it, and could take the keyboard from the page with that.
 */
const usePress = `postMessage('', { targetOrigin: 'https://nobody.invalid', delegate: 'fullscreen' })`

/** The engine may tell of a new page a moment before it tells what was asked for. */
const patience = 100
/** An older wish came to nothing: the engine allows no windows that the person didn't ask for. */
const oldest = 2000
/** So many links of a frame are kept. Scripts can press them without end. */
const mostPressed = 5

/**
 * What the engine says to a frame that may open no windows. On computers with rules for extensions, that can be an app in
 * a chat in its page's own session. It leaves out the middle of long addresses.
 */
const refusalOf = (url: string) => `Blocked opening '${url.length > 1000 ? url.slice(0, 500) : `${url}'`}`

/** Pages that pages open: each waits, unseen, for what its opener's rule says. */
export function createOpenings({
  make,
  welcome,
  closeTarget,
  log,
}: {
  make: (options: PageOptions) => KeptPage
  /** Gives the page the engine's new one, which still stands still, as its body. It goes on once it is `taken`. */
  welcome: (page: KeptPage, info: TargetInfo, session: Session, taken: unknown) => void
  closeTarget: (id: string) => void
  log: (line: string) => void
}) {
  const wishes = new WeakMap<KeptPage, Wish[]>()
  /** To windows that are being opened once more. */
  const answers = new WeakMap<KeptPage, Answered[]>()
  let pressed: Pressed[] = []

  return {
    follow(opener: KeptPage, session: Session) {
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: ownWindows })
      // They are heard of from the beginning alone.
      scriptWorlds(session)
      session.on('Page.windowOpen', ({ url, windowFeatures, userGesture }) => {
        if (!userGesture && !opener.page.options.driven) return
        const asTab = windowFeatures.includes('toolbar')
        const linked = !windowFeatures.includes('noopener')
        wishes.set(opener, [...wishesOf(opener), { url, asTab, linked, session, at: performance.now() }])
        // From here on it says which ones it refuses, and at once those that it has refused already.
        session.send('Log.enable')
      })
      session.on('Log.entryAdded', ({ entry }) => {
        const isRefused = (wish: Wish) => wish.session === session && entry.text.startsWith(refusalOf(wish.url))
        if (entry.source === 'security') dropWishes(opener, isRefused)
      })
      session.on('Page.frameRequestedNavigation', ({ url, frameId: frame, disposition }) => {
        if (disposition !== 'newTab' && disposition !== 'newWindow') return
        const all = recent(pressed)
        const ofFrame = all.filter((one) => one.frame === frame).slice(1 - mostPressed)
        const link = { opener, frame, url, asTab: true, linked: false, session, at: performance.now() }
        pressed = [...all.filter((one) => one.frame !== frame), ...ofFrame, link]
      })
    },
    /** Takes a page without an opener: the engine doesn't say whose link was pressed, only where it leads. */
    async meetStray(info: TargetInfo, session: Session) {
      const leading = destination(session)
      refuse(info, session)
      const url = await leading
      const take = () => takePressed(url)
      let links = take()
      if (!links.length) links = await sleep(patience, undefined, { ref: false }).then(take)
      if (!links.length) return log('the engine opened a page that nobody asked for')
      // Nobody is asked before the frame has opened a window by itself: a sandboxed one, which may not, gets this far by a
      // form that it has the engine take for one pressed with Ctrl.
      await Promise.all(links.map((link) => openAgain(link.opener, link, link.frame)))
    },
    async meet(opener: KeptPage, info: TargetInfo, session: Session) {
      const linked = info.canAccessOpener
      const frame = info.openerFrameId ?? ''
      const take = () => takeWish(opener, frame, linked)
      const wish = take() ?? (await sleep(patience, undefined, { ref: false }).then(take))
      const answer = wish && opener.page.alive() ? answerTo(opener, wish, frame) : 'refuse'
      if (!wish || answer === 'refuse') return refuse(info, session)
      if (wish.asTab || !linked) {
        refuse(info, session)
        return openAgain(opener, wish, frame, answer)
      }
      const partition = opener.page.partition()
      const { driven = false } = opener.page.options
      const page = make({ driven, ...(partition !== undefined && { partition }) })
      const taken = Promise.resolve(attempt(() => answer(page.page))).catch(complain)
      if (page.page.alive()) welcome(page, info, session, taken)
      else refuse(info, session)
    },
  }

  /** The opener stands still until its new window goes on, whatever becomes of the app's part in it. */
  function attempt<Answer>(run: () => Answer): Answer | undefined {
    try {
      return run()
    } catch (error) {
      complain(error)
      return undefined
    }
  }

  function complain(error: unknown) {
    log(`a page's new window: ${error instanceof Error ? error.stack : error}`)
  }

  /** It can't end while it stands still, and its opener with it; so it goes on, but gets no request out. */
  function refuse({ targetId }: TargetInfo, session: Session) {
    session.send('Fetch.enable', {})
    closeTarget(targetId)
    session.send('Runtime.runIfWaitingForDebugger')
  }

  function wishesOf(opener: KeptPage): Wish[] {
    return recent(wishes.get(opener) ?? [])
  }

  /** A page stands still until a window that it keeps a hold on is there, so that is its latest wish. */
  function takeWish(opener: KeptPage, frame: string, linked: boolean): Wish | undefined {
    const all = wishesOf(opener)
    // The engine also tells of the wishes of frames that may open no windows, and only then that it refuses them.
    const isOfFrame = ({ session }: Wish) => [...scriptWorlds(session).values()].some((world) => world.frame === frame)
    const fitting = all.filter((one) => one.linked === linked && isOfFrame(one))
    const wish = linked ? fitting.at(-1) : fitting[0]
    const settled = linked ? fitting : [wish]
    dropWishes(opener, (one) => settled.includes(one))
    return wish
  }

  function dropWishes(opener: KeptPage, isOver: (wish: Wish) => boolean) {
    wishes.set(
      opener,
      wishesOf(opener).filter((one) => !isOver(one)),
    )
  }

  /** The first link of each frame that leads there: a script may have pressed one to the same address. */
  function takePressed(url: string): Pressed[] {
    const fitting = recent(pressed).filter((one) => one.url === url && one.opener.page.alive())
    const links = [...new Map(fitting.reverse().map((one) => [one.frame, one])).values()]
    pressed = pressed.filter((one) => !links.includes(one))
    return links
  }

  function answerTo(opener: KeptPage, { url }: Wish, frame: string): OpeningAnswer {
    const given = answers.get(opener) ?? []
    const known = given.find((one) => one.url === url)
    answers.set(
      opener,
      given.filter((one) => one !== known),
    )
    return known?.answer ?? attempt(() => opener.askOpening(url, frame)) ?? 'refuse'
  }

  /** Links open tabs. The same frame asks again for a window, so that the new page still comes from there. */
  async function openAgain(opener: KeptPage, wish: Wish, frameId: string, answer?: OpeningAnswer) {
    const { url, session, linked } = wish
    try {
      const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', { frameId })
      if (answer) answers.set(opener, [...(answers.get(opener) ?? []), { url, answer }])
      const letGo = linked ? '' : 'opened.opener = null'
      // Until the answer is known the page keeps no hold on it: it would stand still, and lose what the person types.
      const expression = `{
        const opened = window.open(${JSON.stringify(url)}, '_blank', 'popup${answer ? '' : ',noopener'}')
        if (opened) { ${letGo} } else { ${usePress} }
      }`
      await session.send('Runtime.evaluate', { expression, contextId, userGesture: true })
    } catch {
      // The page left meanwhile.
    }
  }
}

const recent = <One extends Wish>(all: readonly One[]) => all.filter(({ at }) => performance.now() - at < oldest)

/** Where a new page begins to go. One that needs no request doesn't tell. */
function destination(session: Session): Promise<string> {
  return new Promise((done) => {
    session.on('Page.frameStartedNavigating', ({ url }) => done(url))
    session.onEnd(() => done('about:blank'))
    session.send('Page.enable')
  })
}
