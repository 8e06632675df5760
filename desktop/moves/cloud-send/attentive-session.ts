import type { OwnerSession } from '../cloud-sessions/owner-session.ts'
import { unanswered } from './patience.ts'
import { askWhoAnswers } from './takes-move.ts'

/**
 * A session that notices when its Cloud has gone silent, and then fails at once, whatever is asked. Otherwise each of a
 * thousand things would wait out its own time limit, with the person's bots standing still meanwhile.
 */
export function attentiveSession(session: OwnerSession): OwnerSession {
  let doubt = false
  let silence: unknown
  const ask = async <Answer extends { readonly status: number }>(request: () => Promise<Answer>): Promise<Answer> => {
    if (silence) throw silence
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
    call: (...asked) => ask(() => session.call(...asked)),
    upload: (...asked) => ask(() => session.upload(...asked)),
    fetch: (...asked) => ask(() => session.fetch(...asked)),
  }

  async function look() {
    try {
      await askWhoAnswers(session)
    } catch (error) {
      silence = error
      throw error
    }
  }
}
const isGateway = (status: number) => status >= 502 && status <= 504
