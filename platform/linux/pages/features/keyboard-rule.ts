import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../engine/session.ts'

type Paused = Protocol.Fetch.RequestPausedEvent

/**
 * A site that a page shows in a frame, such as one beside a chat, could take the keyboard at any time, and have what the
 * person types beside it. By this word of the page's server, the engine lets it do so only once it was pressed.
 */
const rule = { name: 'Permissions-Policy', value: 'focus-without-user-activation=(self)' }

/** Has a page's own documents come with that rule. */
export function createKeyboardRule() {
  const documents = new Set<string>()

  return {
    /** Its answer is to come here, too. */
    expect: ({ requestId }: Paused) => void documents.add(requestId),
    /** False when it is another one's. */
    answered(session: Session, answer: Paused, leadsTo: string | undefined): boolean {
      const { requestId, responseStatusCode: responseCode = 0, responseHeaders } = answer
      if (!documents.delete(requestId)) return false
      // The name of a file to be saved could lose its letters on this way.
      const isFile = responseHeaders?.some(({ name }) => name.toLowerCase() === 'content-disposition')
      const changed = responseHeaders && { responseCode, responseHeaders: [...responseHeaders, rule] }
      session
        .send('Fetch.continueResponse', { requestId, ...(leadsTo === undefined && !isFile && changed) })
        // The engine takes no changes to some answers, such as those with a number that isn't in the standard.
        .catch(() => void session.send('Fetch.continueResponse', { requestId }))
      return true
    },
  }
}
