import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, isRecord } from '../../ground/forms.ts'

/** Read from disk and decrypted, a secret takes a moment; more than this, and nobody answers. */
const ANSWER_MS = 10_000
const ERROR_MAX = 300

/** What an answer can hold. One without any of them is none, whatever else it says. */
const PAYLOADS = ['onePassword', 'login', 'secret', 'connection', 'share', 'release', 'secrets'] as const
const resultForm = v.looseObject({ type: v.literal('marlzelk:login-handoff-result') })
const words = cleaner(v.pipe(v.string(), v.trim(), v.nonEmpty()))

export interface PrivateQuestion {
  readonly kind: string
  readonly [field: string]: unknown
}
export type PrivateAnswer = Readonly<Record<string, unknown>>

interface Asked extends PromiseWithResolvers<PrivateAnswer> {
  /** The only server whose answer counts. */
  readonly child: Child
  readonly stopTimer: () => void
}

/**
 * Asks this computer's server for secrets that only it holds, over the port that nobody else has. They go to whoever
 * asked: nothing here keeps or logs them, and no failure carries any of them.
 */
export function createPrivateAsk({
  clock = realClock,
  randomId = randomUUID,
}: {
  readonly clock?: Clock
  readonly randomId?: () => string
} = {}) {
  const pending = new Map<unknown, Asked>()

  function settle(requestId: string): Asked | undefined {
    const asked = pending.get(requestId)
    pending.delete(requestId)
    asked?.stopTimer()
    return asked
  }

  return {
    name: 'secrets for a move',

    async request(child: Child | undefined, what: PrivateQuestion): Promise<PrivateAnswer> {
      if (!child) throw new Error('Marlzelk on this computer is not running. Try again in a moment.')
      const requestId = randomId()
      const fail = (words: string) => settle(requestId)?.reject(new Error(words))
      const stopTimer = clock.after(ANSWER_MS, () => fail('Marlzelk on this computer did not answer. Try again.'))
      const asked = { child, stopTimer, ...Promise.withResolvers<PrivateAnswer>() }
      pending.set(requestId, asked)
      try {
        child.post({ type: 'marlzelk:login-handoff', requestId, what })
      } catch {
        fail('Marlzelk on this computer could not be asked. Try again.')
      }
      return asked.promise
    },

    /** Takes an answer, whether or not anybody waits for it. */
    receive(child: Child, message: unknown): boolean {
      if (!v.is(resultForm, message)) return false
      const { requestId, ok, error } = message
      if (typeof requestId !== 'string' || pending.get(requestId)?.child !== child) return true
      const asked = settle(requestId)
      if (ok === true && PAYLOADS.some((name) => isRecord(message[name]))) asked?.resolve(message)
      else {
        const why = words(error) ?? 'Marlzelk on this computer could not read that login.'
        asked?.reject(new Error(why.slice(0, ERROR_MAX)))
      }
      return true
    },
  }
}
