import type { Off } from '../../events.ts'
import type { Frame, Page, PageOptions } from '../../pages.ts'
import type { Surface } from '../display/surface.ts'
import type { Session } from '../engine/session.ts'

/**
 * A page as the layer's own parts see it. The body behind it, its session and surface, comes a moment after the page
 * and is replaced when the engine had to be started again.
 */
export interface EnginePage extends Page {
  readonly options: PageOptions
  /** The one it is in: that of its options, or one that an origin has for itself. */
  partition(): string | undefined
  /** Whether the app is loading this address, whatever part of the document. */
  isAsked(url: string): boolean
  /** The page's protocol session: waits for the first body. */
  session(): Promise<Session>
  surface(): Promise<Surface>
  /** Told of the body now there, if any, and of each later one. */
  onBody(run: (body: Body) => void): Off
  /** The live frame with the engine's id; undefined when it is gone. */
  frame(id: string): Frame | undefined
  /** Whether one of its frames shows, or showed, a site from elsewhere. */
  hasSite(): boolean
  /** Whether one of its frames shows this origin, or is on its way there. */
  shows(origin: string): boolean
}

export interface Body {
  readonly target: string
  readonly context: string
  readonly session: Session
  readonly surface: Surface
}

/**
 * Readies a new session of a page before any of its scripts run: the page's own ("page"), and one for each frame that
 * the engine keeps in a process of its own ("frame"). Send commands and don't wait: they arrive in order, and the page
 * goes on after the last.
 */
export type Prepare = (page: EnginePage, session: Session, kind: 'page' | 'frame') => void

export interface EnginePages {
  open(options: PageOptions): EnginePage
  all(): EnginePage[]
  /** The page that an engine's target id belongs to. */
  ofTarget(target: string): EnginePage | undefined
  /** Preparers run in the order they were added. Add them before the first page opens. */
  prepare(run: Prepare): void
}
