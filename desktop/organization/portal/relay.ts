import * as v from 'valibot'
import type { Child } from '../../../platform/children.ts'
import type { Clock } from '../../ground/clock.ts'
import { withoutEnvelope } from '../../this-computer/approval-trusted-mode/results.ts'
import { createAwaitedAnswers } from '../../this-computer/server-child/awaited-answers.ts'

const ANSWER_MS = 15_000
const FAILED = 'Company models could not be connected to the local runtime.'

/** What this computer's server is told. `needed`: it counts for nothing while there is no server. */
const MESSAGES = {
  connection: { type: 'marlzelk:managed-desktop', needed: true },
  policy: { type: 'marlzelk:managed-desktop-policy', needed: false },
  identity: { type: 'marlzelk:managed-desktop-identity', needed: false },
  library: { type: 'marlzelk:managed-library', needed: true },
} as const
export type OrganizationMessage = keyof typeof MESSAGES

const resultForm = v.looseObject({ type: v.literal('marlzelk:managed-desktop-result') })

/** Tells this computer's server what the organization gives and asks, over the port that nobody else has. */
export function createOrganizationRelay(given: { readonly clock?: Clock; readonly randomId?: () => string } = {}) {
  const answers = createAwaitedAnswers<void>({ limitMs: ANSWER_MS, ...given })

  return {
    name: 'organization',

    /** Settles once the server has confirmed it. Null takes back what it had. */
    async send(child: Child | undefined, what: OrganizationMessage, value: object | null): Promise<void> {
      const { type, needed } = MESSAGES[what]
      if (child) return answers.ask(child, { type, [what]: value }, { silent: FAILED })
      if (needed && value) throw new Error('The local bot runtime is not available.')
    },

    receive(child: Child, given: unknown): boolean {
      const message = withoutEnvelope(given)
      if (!v.is(resultForm, message)) return false
      const { requestId, ok } = message
      if (typeof ok !== 'boolean') return true
      const asked = answers.taker(child, requestId)
      if (ok) asked?.resolve()
      else asked?.reject(new Error(FAILED))
      return true
    },

    rejectProcess: (child: Child) => answers.rejectProcess(child, FAILED),
  }
}
