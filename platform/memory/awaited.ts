import type { AppWindow } from '../windows.ts'
import { until } from './turns.ts'

interface Opened<Item, Answer> {
  readonly item: Item
  settle(answer: Answer): void
}

/** Things of one kind that stand open before the person until they are answered, such as boxes. */
export function createAwaited<Item, Answer>(kind: string) {
  const all: Opened<Item, Answer>[] = []
  return {
    /** What stands open, the foremost last. */
    items: () => all.map(({ item }) => item),

    /** Settles with the person's answer, or with `closed` when its window or its signal ends first. */
    open(item: Item, closed: Answer, over?: AppWindow, signal?: AbortSignal): Promise<Answer> {
      if (signal?.aborted) return Promise.resolve(closed)
      return new Promise((done) => {
        const opened: Opened<Item, Answer> = {
          item,
          settle(answer) {
            const at = all.indexOf(opened)
            if (at >= 0) all.splice(at, 1)
            done(answer)
          },
        }
        all.push(opened)
        signal?.addEventListener('abort', () => opened.settle(closed), { once: true })
        if (over?.alive()) over.on('closed', () => opened.settle(closed))
      })
    },

    /** The foremost one, as soon as there is one. */
    next: () => until(`a ${kind} to open`, () => all.at(-1)),
  }
}
