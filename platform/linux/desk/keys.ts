import type { EnginePage, Prepare } from '../pages/engine-page.ts'
import { runInOwnWorld } from '../pages/features/own-world.ts'
import { chordsOf } from './accelerators.ts'
import { readPageScript } from './sheet.ts'

interface PageKey {
  /** The spellings that an accelerator may have for it. */
  readonly chords: readonly string[]
  /** The page has a use for it, so the app mustn't act on it. */
  readonly used: boolean
}

/** Hears the key chords that reach pages, from every frame of every page. */
export function watchKeys(run: (page: EnginePage, key: PageKey) => void): Prepare {
  const script = `const chordsOf = ${chordsOf}\n${readPageScript('keys')}`
  return (page, session) => runInOwnWorld(session, 'keys', script, (key) => run(page, key as PageKey))
}
