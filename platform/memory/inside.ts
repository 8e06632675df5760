import type { BridgeWorld } from '../hub.ts'
import type { Frame, GoneReason, Page, PageOptions } from '../pages.ts'
import type { CaptureAnswer, CaptureRequest } from '../profiles.ts'
import type { createDebugger } from './debugger.ts'
import { createFrame } from './frames.ts'
import type { Edit, PageState } from './page-state.ts'
import { asFetchFails } from './profiles.ts'
import { nextTurn } from './turns.ts'

/** A frame from within: what its scripts can do. */
interface InsideFrame extends Pick<BridgeWorld, 'call' | 'callNow' | 'tell'> {
  readonly frame: Frame
  /** A link or script leads on; `null` for a link in a PDF file. Settles when the new page stands, or the old one stays. */
  follow(url: string, initiator?: Frame | null): Promise<void>
  /** Wants a new window; answers its page when it got one. */
  open(url: string): Promise<Page | undefined>
  /** A request with the page's cookies, under the session's rules. */
  fetch(url: string, init?: RequestInit): Promise<Response>
  /** Asks for a permission, such as "notifications". */
  ask(permission: string, mediaTypes?: readonly string[]): Promise<boolean>
  /** Looks whether it has a permission. */
  may(permission: string, mediaTypes?: readonly string[]): boolean
  captureScreen(wants?: Partial<CaptureRequest>): Promise<CaptureAnswer | undefined>
}

/** A page from within: its bridge's world, its scripts and its process. */
export interface Inside extends InsideFrame, BridgeWorld {
  /** As it was made. */
  readonly options: PageOptions
  /** What the app sent, each as `[channel, ...values]`. Nothing arrives before the page's first document. */
  readonly received: unknown[][]
  /** What the bridge script put into the page. */
  readonly exposed: Record<string, object>
  /** The scripts that the app ran here. */
  readonly scripts: string[]
  /** Gives the app's scripts their answers. */
  answerScripts(run: (script: string) => unknown): void
  readonly edits: Edit[]
  readonly debugger: ReturnType<typeof createDebugger>['hands']
  setTitle(text: string): void
  /** Changes the address without loading anything. */
  moveWithin(url: string): void
  /** Puts a frame into the page. */
  addFrame(url: string): InsideFrame & { remove(): void }
  download(url: string): Promise<void>
  /** The page's process ends. */
  crash(reason?: 'crashed' | 'killed' | 'out-of-memory', exitCode?: number): void
  hang(): void
  comeBack(): void
}

export interface InsideNeeds {
  /** Makes the page that this one opens. */
  readonly openAnother: (options: PageOptions) => Page
  readonly onGone: (gone: { page: Page; reason: GoneReason; exitCode: number }) => void
}

export function createInside(state: PageState, page: Page, { openAnother, onGone }: InsideNeeds): Inside {
  const { now, main, events, session, bridge, frames, loading, debug } = state

  const inFrame = (frame: Frame, go: (url: string) => Promise<void>): InsideFrame => {
    const permission = (name: string, mediaTypes?: readonly string[]) => {
      const asks = { page, name, url: frame.url(), isMainFrame: frame.main }
      return mediaTypes ? { ...asks, mediaTypes } : asks
    }
    return {
      frame,
      ...bridge.from(frame),
      async follow(url, initiator = frame) {
        await nextTurn()
        if (now.alive && state.allows({ url, frame, redirect: false, ...(initiator && { initiator }) })) await go(url)
      },
      async open(url) {
        await nextTurn()
        const answer = now.opening({ url, frame })
        if (answer === 'refuse') return undefined
        const { partition, driven = false } = state.options
        const opened = openAnother({ partition, driven })
        await answer(opened)
        await opened.load(url).catch(() => {})
        return opened
      },
      fetch: (url, init = {}) => state.request(url, init, frame).catch(asFetchFails),
      ask: async (name, mediaTypes) => (await session.rules.permissions?.ask(permission(name, mediaTypes))) ?? false,
      may: (name, mediaTypes) => session.rules.permissions?.check(permission(name, mediaTypes)) ?? false,
      async captureScreen(wants) {
        const request = { frame, origin: frame.origin(), gesture: true, audio: false, video: true, ...wants }
        return session.rules.displayCapture?.(request)
      },
    }
  }

  return {
    ...bridge.world,
    get switches() {
      return bridge.world.switches
    },
    ...inFrame(main, (url) => loading.load(url).catch(() => {})),
    get options() {
      return state.options
    },
    received: bridge.received,
    exposed: bridge.exposed,
    scripts: state.scripts,
    answerScripts(run: (script: string) => unknown) {
      now.answerScript = run
    },
    edits: state.edits,
    debugger: debug.hands,
    setTitle(text: string) {
      now.title = text
      events.emit('title', text)
    },
    moveWithin: loading.moveWithin,
    addFrame(url: string) {
      const child = { url }
      frames.add(child)
      const frame = createFrame(`${state.id}.${frames.size}`, () => child.url, main)
      const go = async (next: string) => {
        events.emit('started', { url: next, frame, inPlace: false })
        child.url = next
      }
      const remove = () => {
        child.url = ''
      }
      return { ...inFrame(frame, go), remove }
    },
    download: (url: string) => session.download(url, page),
    crash(reason: GoneReason = 'crashed', exitCode = 5) {
      now.crashed = true
      loading.stop()
      bridge.end()
      events.emit('gone', { reason, exitCode })
      debug.end('target crashed')
      onGone({ page, reason, exitCode })
    },
    hang: () => events.emit('hung', undefined),
    comeBack: () => events.emit('back-again', undefined),
  }
}
