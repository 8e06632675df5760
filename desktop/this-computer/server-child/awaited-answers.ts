import { randomUUID } from 'node:crypto'
import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'

interface Asked<Answer> extends PromiseWithResolvers<Answer> {
  /** The only server whose answer counts. */
  readonly child: Child
  readonly stopTimer: () => void
}

/** Messages to this computer's server, each of which waits for the one answer that repeats its id. */
export function createAwaitedAnswers<Answer>({
  limitMs,
  clock = realClock,
  randomId = randomUUID,
}: {
  readonly limitMs: number
  readonly clock?: Clock | undefined
  readonly randomId?: (() => string) | undefined
}) {
  const pending = new Map<unknown, Asked<Answer>>()

  function settle(requestId: string): Asked<Answer> | undefined {
    const asked = pending.get(requestId)
    pending.delete(requestId)
    asked?.stopTimer()
    return asked
  }

  return {
    /** Settles with the answer. `silent` and `unsent` are what it fails with otherwise. */
    ask(
      child: Child,
      message: object,
      { silent, unsent = silent }: { readonly silent: string; readonly unsent?: string },
    ): Promise<Answer> {
      const requestId = randomId()
      const fail = (words: string) => settle(requestId)?.reject(new Error(words))
      const stopTimer = clock.after(limitMs, () => fail(silent))
      const asked = { child, stopTimer, ...Promise.withResolvers<Answer>() }
      pending.set(requestId, asked)
      try {
        child.post({ ...message, requestId })
      } catch {
        fail(unsent)
      }
      return asked.promise
    },
    /** Whoever waits for an answer of this id from this very server, and for no other from now on. */
    taker(child: Child, requestId: unknown): Pick<PromiseWithResolvers<Answer>, 'resolve' | 'reject'> | undefined {
      return typeof requestId === 'string' && pending.get(requestId)?.child === child ? settle(requestId) : undefined
    },
    /** A server has ended: it answers nothing more. */
    rejectProcess(child: Child, words: string) {
      for (const [requestId, asked] of [...pending])
        if (asked.child === child) settle(String(requestId))?.reject(new Error(words))
    },
  }
}
