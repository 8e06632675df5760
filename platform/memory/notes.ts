import type { Note, NoteText } from '../desk.ts'
import { createEmitter } from '../emitter.ts'
import { nextTurn, until } from './turns.ts'

interface Shown {
  readonly text: NoteText
  click(): void
  close(): void
}

/** The notes that the desktop shows, and the person who clicks them or waves them away. */
export function createNotes({ canShow }: { canShow: boolean }) {
  const shown: Shown[] = []
  const called = (title?: string) =>
    until(`a note ${title ?? ''}`, () => shown.findLast(({ text }) => title === undefined || text.title === title))

  return {
    async note(text: NoteText): Promise<Note | undefined> {
      if (!canShow) return undefined
      const events = createEmitter<{ shown: undefined; failed: string; click: undefined; closed: undefined }>()
      const own: Shown = {
        text,
        click() {
          events.emit('click', undefined)
          own.close()
        },
        close() {
          const at = shown.indexOf(own)
          if (at < 0) return
          shown.splice(at, 1)
          events.emit('closed', undefined)
        },
      }
      shown.push(own)
      void nextTurn().then(() => events.emit('shown', undefined))
      return { close: own.close, on: events.on }
    },
    seen: {
      /** The notes on screen, the oldest first. */
      get notes() {
        return shown.map(({ text }) => text)
      },
    },
    person: {
      /** The newest note, or the newest with this title. */
      clickNote: async (title?: string) => (await called(title)).click(),
    },
  }
}
