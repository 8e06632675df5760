import * as v from 'valibot'
import { cleanerInTurns, fittingInTurns, lenient } from '../../ground/forms.ts'
import { ask, type Sending } from '../../ground/requests.ts'
import { whoAnswers } from '../places-together/who-answers.ts'
import { BOTS_MAX, botName, type PlacesElsewhere } from './elsewhere.ts'

const LOOK_MS = 10_000
/** A place names everything that a move would take along. */
const ANSWER_MAX_BYTES = 64 * 2 ** 20

const summary = cleanerInTurns(
  v.objectAsync({ items: fittingInTurns(v.object({ kind: lenient(v.string()), label: lenient(botName) })) }),
)

/** A place of the person's own: which bots they use there, and telling it of those elsewhere. */
export function createAskPlace({
  name,
  origin = '',
  identity,
  ...sending
}: Pick<Sending, 'fetch' | 'credentials' | 'headers'> & {
  readonly name: string
  /** None for this computer, which is asked by a route alone. */
  readonly origin?: string
  /** Who has to answer there: another server by now gets no sign-in, and hears of no bots. */
  readonly identity?: string | undefined
}) {
  async function asked(route: string, more: Partial<Sending> = {}) {
    if (identity !== undefined && (await whoAnswers(origin, sending))?.environmentId !== identity)
      throw new Error("it isn't what answers there")
    const limits = { silenceMs: LOOK_MS, wholeMs: LOOK_MS, maxBytes: ANSWER_MAX_BYTES }
    return ask(origin + route, { ...sending, ...more, ...limits })
  }

  return {
    /** Nothing when it doesn't answer. The bot that every new place has counts only once it was used. */
    async bots(): Promise<readonly string[] | null> {
      const answer = await asked('/api/cloud-send?move=1')
      const items = answer.outcome === 'answer' && answer.ok ? (await summary(answer.json))?.items : undefined
      if (!items) return null
      return [...new Set(items.flatMap(({ kind, label }) => (kind === 'bot' && label) || []))].slice(0, BOTS_MAX)
    },
    async tell(told: PlacesElsewhere): Promise<void> {
      const answer = await asked('/api/places/elsewhere', { method: 'PUT', json: told })
      if (answer.outcome === 'nothing') throw answer.error
      if (!answer.ok) throw Object.assign(new Error(`${name} answered ${answer.status}`), { status: answer.status })
    },
  }
}
