import { createEmitter } from '../emitter.ts'
import type { Page } from '../pages.ts'
import { nextTurn } from './turns.ts'

/** Where the keyboard is. The answer changes at once, its event comes a turn later, as on a real desktop. */
export function createFocus() {
  const events = createEmitter<{ moved: { from: Page | undefined; to: Page | undefined } }>()
  let at: Page | undefined

  return {
    at: () => at,
    give(to: Page | undefined) {
      const from = at
      if (from === to) return
      at = to
      void nextTurn().then(() => events.emit('moved', { from, to }))
    },
    onMoved: (run: (move: { from: Page | undefined; to: Page | undefined }) => void) => events.on('moved', run),
  }
}
