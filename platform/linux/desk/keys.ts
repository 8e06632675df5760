import type { EnginePage, Prepare } from '../pages/engine-page.ts'
import { runInOwnWorld } from '../pages/features/own-world.ts'
import { chordsOf } from './accelerators.ts'
import { readPageScript } from './sheet.ts'

/**
 * Hears the key chords that pages don't use themselves, from every frame of every page. `run` gets the spellings that
 * an accelerator may have for them.
 */
export function watchKeys(run: (page: EnginePage, chords: readonly string[]) => void): Prepare {
  const script = `const chordsOf = ${chordsOf}\n${readPageScript('keys')}`
  return (page, session) => runInOwnWorld(session, 'keys', script, (chords) => run(page, chords as string[]))
}
