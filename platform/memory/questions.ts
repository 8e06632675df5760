import { join } from 'node:path'
import type { Desk, FolderPick, Question, SavePick } from '../desk.ts'
import { createAwaited } from './awaited.ts'

/** Message boxes and pickers, and the person who answers them. */
export function createQuestions() {
  const boxes = createAwaited<Question, number>('box')
  const pickers = createAwaited<FolderPick | SavePick, string | undefined>('picker')

  return {
    desk: {
      ask: (question, over, signal) => boxes.open(question, question.cancel ?? -1, over, signal),
      asking: boxes.waiting,
      pickFolder: (options, over) => pickers.open(options, undefined, over),
      pickSavePath: (options, over) => pickers.open(options, undefined, over),
    } satisfies Partial<Desk>,
    seen: {
      /** The boxes that stand open. */
      get boxes() {
        return boxes.items()
      },
      get pickers() {
        return pickers.items()
      },
    },
    person: {
      /** Presses a button, by its text or index, of the next box; without one, closes the box. Answers what it asked. */
      async answer(button?: string | number): Promise<Question> {
        const { item, settle } = await boxes.next()
        const index = typeof button === 'string' ? item.buttons.indexOf(button) : (button ?? item.cancel ?? -1)
        if (button !== undefined && !item.buttons[index]) {
          throw new Error(`no button "${button}" under "${item.message}", only: ${item.buttons.join(', ')}`)
        }
        settle(index)
        return item
      },
      /** Picks this path in the next picker, relative to where it starts; without one, cancels. */
      async pick(path?: string): Promise<FolderPick | SavePick> {
        const { item, settle } = await pickers.next()
        settle(path === undefined ? undefined : join(path.startsWith('/') ? '' : (item.startIn ?? '/'), path))
        return item
      },
    },
  }
}
