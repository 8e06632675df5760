import * as v from 'valibot'
import { lenient } from '../../../ground/forms.ts'

const LIMIT_MS = 3_000
const [MAX_WORDS, MAX_DETAIL] = [500, 200]

const refusalForm = v.object({ error: lenient(v.string()), code: lenient(v.string()) })

const checkFailedText = (detail: string) =>
  `Marlzelk on this computer could not check whether its screen is free (${detail}), so this call was not performed. This is not a person using the computer. Try again in a few seconds; if it keeps happening, tell the person to quit and reopen Marlzelk on that computer.`

interface ScreenLease {
  /** Keeps holding it; fails once it can't be held. */
  renew(): Promise<void>
  release(): Promise<void>
}
export type TakeScreen = (job: string, signal: AbortSignal) => Promise<ScreenLease>

/**
 * Takes the screen for a job of a bot that lives elsewhere, so that it and this computer's own bots never use it at once.
 * The server keeps the lock; what fails says why, in words for the bot.
 */
export function createScreenLease({
  fetch = globalThis.fetch,
  url,
  headers = () => ({}),
  limitMs = LIMIT_MS,
}: {
  fetch?: typeof globalThis.fetch
  /** Asked anew for each request: the server can move to another port. */
  url(): string
  headers?: () => Record<string, string>
  limitMs?: number
}): TakeScreen {
  async function ask(id: string, action: 'acquire' | 'release', stop?: AbortSignal) {
    const limit = AbortSignal.timeout(limitMs)
    let answer: Response
    try {
      answer = await fetch(url(), {
        method: 'POST',
        headers: { ...headers(), 'content-type': 'application/json' },
        body: JSON.stringify({ id, action }),
        signal: stop ? AbortSignal.any([stop, limit]) : limit,
      })
    } catch {
      // The call ended by itself, and the server isn't to blame.
      if (stop?.aborted) throw stop.reason
      const detail = limit.aborted
        ? `its server did not answer within ${limitMs / 1000} seconds`
        : 'its server could not be reached'
      throw new Error(checkFailedText(detail))
    }
    if (answer.ok) return void answer.body?.cancel().catch(() => {})
    throw new Error(await refusalOf(answer))
  }

  return async (job, signal) => {
    await ask(job, 'acquire', signal)
    return {
      renew: () => ask(job, 'acquire', signal),
      // Also after the job was stopped.
      release: () => ask(job, 'release'),
    }
  }
}

async function refusalOf(answer: Response): Promise<string> {
  const read = v.safeParse(refusalForm, await answer.json().catch(() => undefined))
  const { error = '', code } = read.success ? read.output : {}
  const words = error.trim().slice(0, MAX_WORDS)
  if (words && (answer.status === 409 || code === 'managed_policy')) return words
  return checkFailedText(`its server answered ${answer.status}${words && `: ${words.slice(0, MAX_DETAIL)}`}`)
}
