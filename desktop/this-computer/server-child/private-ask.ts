import * as v from 'valibot'
import type { Child } from '../../../platform/children.ts'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, isRecord } from '../../ground/forms.ts'
import { createAwaitedAnswers } from './awaited-answers.ts'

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

/**
 * Asks this computer's server for secrets that only it holds, over the port that nobody else has. They go to whoever
 * asked: nothing here keeps or logs them, and no failure carries any of them.
 */
export function createPrivateAsk(given: { readonly clock?: Clock; readonly randomId?: () => string } = {}) {
  const answers = createAwaitedAnswers<PrivateAnswer>({ limitMs: ANSWER_MS, ...given })

  return {
    name: 'secrets for a move',

    async request(child: Child | undefined, what: PrivateQuestion): Promise<PrivateAnswer> {
      if (!child) throw new Error('Marlzelk on this computer is not running. Try again in a moment.')
      return answers.ask(
        child,
        { type: 'marlzelk:login-handoff', what },
        {
          silent: 'Marlzelk on this computer did not answer. Try again.',
          unsent: 'Marlzelk on this computer could not be asked. Try again.',
        },
      )
    },

    /** Takes an answer, whether or not anybody waits for it. */
    receive(child: Child, message: unknown): boolean {
      if (!v.is(resultForm, message)) return false
      const { requestId, ok, error } = message
      const asked = answers.taker(child, requestId)
      if (ok === true && PAYLOADS.some((name) => isRecord(message[name]))) asked?.resolve(message)
      else {
        const why = words(error) ?? 'Marlzelk on this computer could not read that login.'
        asked?.reject(new Error(why.slice(0, ERROR_MAX)))
      }
      return true
    },
  }
}
