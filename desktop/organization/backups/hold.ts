import { type Clock, isWithin } from '../../ground/clock.ts'

/** What a person forgot about keeps daily backups waiting no longer. */
const PREVIEW_MS = 3_600_000

/** Who has this computer's workspace to themselves: it can't be packed, opened and replaced at once. */
export type Hold<Begun> =
  | { readonly by: 'nobody' }
  | { readonly by: 'transfer'; readonly stop: AbortController }
  /** Brought back and opened, for the person to decide. */
  | { readonly by: 'preview'; readonly id: string; readonly begun: Begun; readonly at: number }
  | { readonly by: 'replacement' }

type Wish = 'transfer' | 'daily backup' | 'replacement' | 'deletion'

/** What each of them leaves to others. */
const LEAVES: Readonly<Record<Hold<unknown>['by'], readonly Wish[]>> = {
  nobody: ['transfer', 'daily backup', 'deletion'],
  transfer: [],
  preview: ['transfer', 'replacement', 'deletion'],
  replacement: ['deletion'],
}

export function createHold<Begun>(clock: Clock) {
  let hold: Hold<Begun> = { by: 'nobody' }
  function now(): Hold<Begun> {
    if (hold.by === 'preview' && !isWithin(PREVIEW_MS, hold.at, clock.now())) hold = { by: 'nobody' }
    return hold
  }
  return {
    now,
    leaves: (wish: Wish) => LEAVES[now().by].includes(wish),
    set(next: Hold<Begun>) {
      hold = next
    },
  }
}
