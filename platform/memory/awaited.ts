import type { AppWindow } from '../windows.ts'
import { until } from './turns.ts'

interface Opened<Item, Answer> {
  readonly item: Item
  readonly answer: Promise<Answer>
  settle(answer: Answer): void
}

/** Things of one kind that stand open before the person until they are answered, such as boxes. */
export function createAwaited<Item, Answer>(kind: string) {
  const all: Opened<Item, Answer>[] = []
  return {
    /** What stands open, the foremost last. */
    items: () => all.map(({ item }) => item),
    /** Settles once all of them are answered; undefined where none stands open. */
    waiting: () => (all.length ? Promise.all(all.map(({ answer }) => answer)) : undefined),

    /** Settles with the person's answer, or with `closed` when its window or its signal ends first. */
    open(item: Item, closed: Answer, over?: AppWindow, signal?: AbortSignal): Promise<Answer> {
      if (signal?.aborted) return Promise.resolve(closed)
      const { promise: answer, resolve: done } = Promise.withResolvers<Answer>()
      const opened: Opened<Item, Answer> = {
        item,
        answer,
        settle(given) {
          const at = all.indexOf(opened)
          if (at >= 0) all.splice(at, 1)
          done(given)
        },
      }
      all.push(opened)
      signal?.addEventListener('abort', () => opened.settle(closed), { once: true })
      if (over?.alive()) over.on('closed', () => opened.settle(closed))
      return answer
    },

    /** The foremost one, as soon as there is one. */
    next: () => until(`a ${kind} to open`, () => all.at(-1)),
  }
}
