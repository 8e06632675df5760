import type { Emitter } from '../../emitter.ts'
import type { PageEvents } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from './engine-page.ts'

/** What a feature of a page gets to work with. */
export interface FeatureHost {
  /** The whole page. Not yet complete while features are made: use it in operations only. */
  readonly page: EnginePage
  readonly events: Emitter<PageEvents>
  /** Throws when the page is gone. */
  living(): void
}

/** One thing that pages can do: its share of the page's operations, and how a new session is readied for it. */
export interface Feature<Operations extends object = object> {
  readonly operations: Operations
  /** As `Prepare`, for this page alone. */
  prepare?(session: Session, kind: 'page' | 'frame'): void
}
