import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Lending } from '../../moves/bot-moves/choice-pages.ts'

/** This computer as it is lent, for bots that live elsewhere or are on their way there. */
export interface LentComputer extends Lending {
  /** Their home may be another one now. */
  changed(): void
  /** Settles once it can tell to whom it was lent. Never fails. */
  ready(): Promise<unknown>
  /** The server that it is lent to at a saved place. */
  lentAs(id: string): string | undefined
  /** Lends the folders in which bots worked that moved; to My Cloud without a place. Fails while that has to wait. */
  lendProjects(folders: readonly string[], place?: RemoteEntry): Promise<void>
}
