import type { Note, NoteEvents, NoteFailure, NoteText } from '../desk.ts'
import { createEmitter } from '../emitter.ts'
import { nextTurn, until } from './turns.ts'

type NoteAnswer = 'shown' | 'nothing' | NoteFailure

interface Shown {
  readonly text: NoteText
  click(): void
  close(): void
}

/** The notes that the desktop shows, and the person who clicks them or waves them away. */
export function createNotes({ canShow }: { canShow: boolean }) {
  const shown: Shown[] = []
  let answer: NoteAnswer = 'shown'
  const called = (title?: string) =>
    until(`a note ${title ?? ''}`, () => shown.findLast(({ text }) => title === undefined || text.title === title))

  return {
    showsNotes: async () => canShow,
    async note(text: NoteText): Promise<Note | undefined> {
      if (!canShow) return undefined
      const events = createEmitter<NoteEvents>()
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
      const answered = answer
      void nextTurn().then(() => {
        if (answered === 'shown') events.emit('shown', undefined)
        else if (answered !== 'nothing') events.emit('failed', answered)
      })
      return { close: own.close, on: events.on }
    },
    seen: {
      /** The notes on screen, the oldest first. */
      get notes() {
        return shown.map(({ text }) => text)
      },
    },
    system: {
      /** What it says to each note from now on. */
      answerNotes(next: NoteAnswer) {
        answer = next
      },
    },
    person: {
      /** The newest note, or the newest with this title. */
      clickNote: async (title?: string) => (await called(title)).click(),
    },
  }
}
