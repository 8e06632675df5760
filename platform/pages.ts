import type { Off, On } from './events.ts'
import type { Box, Point } from './geometry.ts'
import type { Picture } from './pictures.ts'

export interface PageOptions {
  /** Whose cookies and storage: "persist:name" on disk, another name in memory only, none for the app's own session. */
  readonly partition?: string
  readonly bridge?: Bridge
  /** False for a page that may run no script of its own. */
  readonly scripts?: boolean
  /** Leaves the engine to other pages that are about to show, for a moment at most. */
  readonly givesWay?: boolean
  /** A page that another page opened, to be shown here as it is. */
  readonly adopt?: Page
  /**
   * A program drives it, by `debug`. Out of sight it goes on at full speed, and shows nothing on the desktop. It outlives
   * its window, and what it opens is driven too.
   */
  readonly driven?: boolean
}

/** A script of the app's that runs before a page's own, where the page can't reach it. */
export interface Bridge {
  /** Plain JavaScript, run as the body of a function with one parameter, `shell`: see `BridgeWorld`. */
  readonly script: string
  /** Facts for the script, asked for anew at each document. */
  switches?(): readonly string[]
}

/** A page, wherever it is shown. Once it is gone, everything but `id`, `alive` and `on` throws. */
export interface Page {
  readonly id: number
  /** The page's own frame: the same object for the page's whole life. */
  readonly main: Frame
  alive(): boolean
  /** The address on screen: empty until something was loaded. */
  url(): string
  title(): string
  /** True from the call of `load`, or the start of a navigation, until "stopped". */
  loading(): boolean
  focused(): boolean
  focus(): void
  /** Settles at "finished". Fails with a `LoadError`, also when a newer load takes its place. Guards are not asked. */
  load(url: string): Promise<void>
  reload(how?: 'past-cache'): void
  /** Runs a script in the page's own world; answers what it answers, once settled. */
  run(script: string): Promise<unknown>
  /** To the page's bridge. Lost when nobody there listens. */
  send(channel: string, ...values: unknown[]): void
  /** Hears what this page's bridge tells on a channel; the hub doesn't hear it. */
  hear(channel: string, run: (...values: unknown[]) => void): Off
  /** Asked about each navigation that a page starts and each redirect; one "no" keeps the old page. */
  guard(allows: (navigation: Navigation) => boolean): Off
  /** Asked when the page wants a new window. Without a rule nothing opens. */
  opening(rule: (request: Opening) => OpeningAnswer): void
  /** Downloads with the page's own sign-in; the profile's download rule takes it from there. */
  download(url: string): void
  /** What the page shows, also while it is hidden. In CSS pixels; the whole view without a box. */
  capture(box?: Box): Promise<Picture>
  /** Copies the picture that is drawn at this point. */
  copyPictureAt(point: Point): void
  /** From now on, what the page asks for at this origin fails as if nobody were there; without one, no more. */
  keepFrom(origin: string | undefined): void
  edit(action: EditAction): void
  replaceMisspelling(word: string): void
  zoom(): number
  setZoom(factor: number): void
  /** Counts a note that the app is to show for this page. False for a page that has more than anybody reads. */
  countNote(): boolean
  /** The engine's debugging protocol, for this page and the pages inside it. */
  readonly debug: Debugger
  /** Ends the page; its own unload handlers are not asked. */
  close(): void
  readonly on: On<PageEvents>
}

export type EditAction = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'

/** One frame of a page, read live: a frame that is gone answers an empty address. */
export interface Frame {
  readonly id: string
  /** Whether this is the page's own frame. */
  readonly main: boolean
  /** Can be empty for a moment while the frame navigates. */
  url(): string
  /** The frame's origin; "null" for an opaque one. */
  origin(): string
  parent(): Frame | undefined
}

export interface Navigation {
  readonly url: string
  readonly frame: Frame
  /** A hop that a server sent, also while the app's own load is under way. */
  readonly redirect: boolean
  /** The frame whose script or link asked for it, when the engine tells. */
  readonly initiator?: Frame
}

export interface Opening {
  readonly url: string
  readonly frame: Frame
}
/**
 * "refuse", or a taker for the new page, which keeps its link to the page that opened it. Its first document waits until
 * the taker is done, for a moment at most.
 */
export type OpeningAnswer = 'refuse' | ((page: Page) => void | Promise<void>)

/** A load that didn't succeed. Number and text are the engine's. */
export interface LoadFailure {
  readonly url: string
  /** -3: replaced or stopped, which is nobody's fault. */
  readonly code: number
  readonly text: string
  readonly main: boolean
}

export interface PageEvents {
  /** A navigation begins in some frame; `inPlace` ones load no document. */
  started: { readonly url: string; readonly frame: Frame; readonly inPlace: boolean }
  /**
   * The main frame's next document is asked for. Until then, its load waits for what is the person's own, such as sign-ins
   * behind a locked keyring.
   */
  asked: { readonly url: string }
  /** The main frame shows a new document. */
  navigated: { readonly url: string }
  /** The main frame's address changed within its document. */
  'navigated-in-page': { readonly url: string }
  /** The main frame's document is read; pictures may still come. */
  'document-ready': undefined
  /** The main frame and all it asked for is loaded; an error page finishes too. */
  finished: undefined
  /** No frame loads any more. Always after "finished". */
  stopped: undefined
  /** Not raised for a load that was replaced or stopped. */
  failed: LoadFailure
  title: string
  /** It is drawn larger or smaller from now on. */
  zoomed: undefined
  /** The page's process ended. The page stays, and can load again. */
  gone: { readonly reason: GoneReason; readonly exitCode: number }
  hung: undefined
  'back-again': undefined
  destroyed: undefined
  focus: undefined
  blur: undefined
  /** Every key, click, move and wheel turn that the person gives the page. Of a driven page, no moves and nothing let go. */
  input: InputReport
  /** A right click that the page left to the app, or by which the person insists. */
  'context-menu': ContextMenu
}

export interface InputReport extends Point {
  readonly type: 'keyDown' | 'keyUp' | 'mouseDown' | 'mouseUp' | 'mouseMove' | 'wheel'
}

export interface ContextMenu extends Point {
  readonly frame: Frame
  readonly link: string
  readonly media: 'none' | 'image' | 'video' | 'audio' | 'canvas'
  readonly source: string
  readonly hasPicture: boolean
  readonly selection: string
  readonly editable: boolean
  /**
   * The person clicked there again and again: what they look for wasn't in the page's own menu, nor in the last ones. The
   * page may not even have said what lies there, but their pointer is still there.
   */
  readonly insists: boolean
  /** The page has a menu of its own there, or a use for the click. The app hears of such a one only if the person insists. */
  readonly refused: boolean
  readonly misspelled: string
  readonly suggestions: readonly string[]
  readonly can: { readonly [Action in EditAction]: boolean }
}

/** Where nothing is known of what lies there. */
export const emptySpot = {
  x: 0,
  y: 0,
  link: '',
  media: 'none',
  source: '',
  hasPicture: false,
  selection: '',
  editable: false,
  insists: false,
  refused: false,
  misspelled: '',
  suggestions: [],
  can: {
    undo: false,
    redo: false,
    cut: false,
    copy: false,
    paste: false,
    pasteAndMatchStyle: false,
    delete: false,
    selectAll: true,
  },
} as const

export interface Debugger {
  attach(): Promise<void>
  detach(): void
  /** Fails with the engine's own message and a numeric `code`. `session` names a page inside this one. */
  command(method: string, params?: object, session?: string): Promise<object>
  on: On<{
    message: { readonly method: string; readonly params: object; readonly session: string }
    /** The page is gone, or its process was replaced. */
    detached: { readonly reason: string }
  }>
}

export type GoneReason = 'clean-exit' | 'crashed' | 'killed' | 'out-of-memory' | 'launch-failed'
