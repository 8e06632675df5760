import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { unanswered } from '../../cloud/sessions/unanswered.ts'
import { refusedError } from './outcome.ts'
import { askWhoAnswers } from './takes-move.ts'

/**
 * A session that notices when its Cloud has gone silent or has no room left, and then fails at once, whatever is asked.
 * Otherwise each of a thousand things would wait out its own time limit, with the person's bots standing still
 * meanwhile, or would count as something that can't go.
 */
export function attentiveSession(session: OwnerSession): OwnerSession {
  let doubt = false
  let ended: unknown
  const ask = async <Answer extends { readonly status: number }>(request: () => Promise<Answer>): Promise<Answer> => {
    if (ended) throw ended
    if (doubt) await look()
    try {
      const answer = await request()
      doubt = isGateway(answer.status)
      return answer
    } catch (error) {
      doubt = unanswered(error)
      throw error
    }
  }
  return {
    ...session,
    async call(...asked) {
      const answer = await ask(() => session.call(...asked))
      if (answer.status !== 507 || !answer.own) return answer
      ended = refusedError('refused', answer, 'My Cloud has no room left.', { full: true })
      throw ended
    },
    upload: (...asked) => ask(() => session.upload(...asked)),
    fetch: (...asked) => ask(() => session.fetch(...asked)),
  }

  async function look() {
    try {
      await askWhoAnswers(session)
    } catch (error) {
      ended = error
      throw error
    }
  }
}
const isGateway = (status: number) => status >= 502 && status <= 504
