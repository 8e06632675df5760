import { readJson, type Sending } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { DesktopEvent } from './observed-window.ts'

const EVENTS_ROUTE = '/api/ostrevin/personal/events'
const SUMMARY_ROUTE = '/api/ostrevin/personal/desktop/summary'
const ANSWER_MS = 30_000
const LONGEST_REASON = 120

/** What became of a window that was offered: it "stays" where it can be offered again. */
type Offered =
  { readonly outcome: 'taken' } | { readonly outcome: 'stays' | 'unwanted' | 'refused'; readonly message: string }

/** The person's learning service, which this computer's own server passes things on to. Nobody else is told anything. */
export function createLearningService(request: (route: string, init: Partial<Sending>) => Promise<Response>) {
  return {
    async offer(event: DesktopEvent, signal: AbortSignal): Promise<Offered> {
      try {
        const answer = await request(EVENTS_ROUTE, { method: 'POST', json: event, wholeMs: ANSWER_MS, signal })
        const said = await readJson(answer).catch(() => undefined)
        if (answer.ok) return { outcome: 'taken' }
        return { outcome: refusal(answer.status), message: wordsOf(said) ?? `The server answered ${answer.status}.` }
      } catch (error) {
        const why = reasonOf(error).slice(0, LONGEST_REASON)
        return { outcome: 'stays', message: `The local server could not be reached (${why}).` }
      }
    },
    /** Whether it takes windows again, after it wanted none. */
    async isListening(signal: AbortSignal): Promise<boolean> {
      try {
        const answer = await request(SUMMARY_ROUTE, { wholeMs: ANSWER_MS, signal })
        const { consent, observation_paused: isPaused } = Object(Object(await readJson(answer)).json)
        return answer.ok && consent === true && isPaused !== true
      } catch {
        return false
      }
    },
  }
}

function refusal(status: number) {
  if (status === 409) return 'unwanted'
  // The same window would be refused each time, unless it only came too late or too often.
  return status >= 400 && status < 500 && ![408, 429].includes(status) ? 'refused' : 'stays'
}

function wordsOf(said: unknown): string | undefined {
  const { detail, error, message } = Object(Object(said).json)
  return [detail, error, message].find((text) => typeof text === 'string' && text.trim())?.trim()
}
