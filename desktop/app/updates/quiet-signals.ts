import type { Power } from '../../../platform/power.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { isRecord } from '../../ground/forms.ts'
import { ask, type Fetch, type Sending } from '../../ground/requests.ts'

const ANSWER_MS = 10_000
const HOLD = { by: 'quiet-install' }

/** What tells a moment at which nobody would miss the app. */
export function quietSignals({
  power,
  window,
  lastInput,
  local,
  place,
  cloudFetch,
  asleep,
  busy,
}: {
  power: Pick<Power, 'idle' | 'screenLocked' | 'on'>
  window: () => AppWindow | undefined
  /** When the person last typed in it. */
  lastInput: () => number
  /** Asks this computer's server as its owner. */
  local: Fetch
  /** The address of the Cloud that the window shows. */
  place: () => string | undefined
  cloudFetch: Fetch
  /** Whether a question would wake that Cloud. */
  asleep: () => boolean
  /** What the app itself is at. */
  busy: () => string | undefined
}) {
  /** Nothing where there is no such thing. Fails where the server can't say. */
  async function read(url: string, sending: Pick<Sending, 'fetch' | 'headers' | 'credentials'>) {
    const answer = await ask(url, { ...sending, silenceMs: ANSWER_MS, wholeMs: ANSWER_MS })
    if (answer.outcome === 'nothing') throw answer.error
    if (answer.status >= 500) throw new Error(`answered ${answer.status}`)
    return answer.ok && answer.outcome === 'answer' && isRecord(answer.json) ? answer.json : undefined
  }
  const holding = (method: 'POST' | 'DELETE') =>
    ask('/api/updates/hold', { fetch: local, method, json: HOLD, silenceMs: ANSWER_MS, wholeMs: ANSWER_MS })

  return {
    locked: power.screenLocked,
    idleMs(): number {
      const seconds = power.idle()
      if (seconds === undefined) throw new Error('this computer can’t tell whether anybody is here')
      return seconds * 1_000
    },
    typedAt: lastInput,
    shown(): boolean {
      const shown = window()
      const state = shown?.alive() ? shown.state() : undefined
      return state !== undefined && (state.visible || state.minimised)
    },
    busy,
    /** What a server is at that an install would cut off. Fails where that can't be known. */
    async work(): Promise<string | undefined> {
      const here = await read('/api/move/freeze', { fetch: local })
      if (!here) throw new Error('This computer’s server did not say what it is doing.')
      // Without a name, as for a sign-in, it is at work all the same.
      if (typeof here.busy === 'string') return typeof here.what === 'string' ? here.what : 'bot'
      if ((await read('/api/live/call', { fetch: local }))?.call) return 'call'
      const cloud = place()
      if (!cloud || asleep()) return undefined
      const there = { fetch: cloudFetch, headers: BACKGROUND_HEADERS, credentials: 'include' } as const
      return (await read(`${cloud}/api/live/call`, there))?.call ? 'call' : undefined
    },
    /** Keeps this computer's server from beginning anything new. One that knows no such hold starts again as ever. */
    async hold(): Promise<boolean> {
      const answer = await holding('POST')
      return answer.outcome !== 'nothing' && (answer.ok || answer.status === 404)
    },
    release: () => holding('DELETE'),
    /** Calls this as the screen is locked: soon after, a laptop may sleep. */
    watch: (look: () => void) => power.on('lock', look),
  }
}
export type QuietSignals = ReturnType<typeof quietSignals>
