import * as v from 'valibot'
import { asleepAnswer } from '../../cloud/clouds/power-gate.ts'
import { type OwnerSession, readAnswer } from '../../cloud/sessions/owner-session.ts'
import { cleaner, isRecord } from '../../ground/forms.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { errorIn, words } from './answers.ts'
import type { Routines } from './turn.ts'

export const LEASE_ROUTE = '/api/home-lease'

/** What My Cloud says to a computer that asks to run the bots. */
type LeaseAnswer =
  | { readonly said: 'held'; readonly routines: Routines }
  /** Another computer runs them; its name may be empty. */
  | { readonly said: 'other'; readonly computer: string }
  /** It is too old to rest for anybody. */
  | { readonly said: 'none' }
  /** It is falling asleep, and runs nothing. */
  | { readonly said: 'asleep' }
  | { readonly said: 'failed'; readonly reason: string }

const heldForm = cleaner(v.object({ held: v.literal(true), routines: v.fallback(v.custom<Routines>(isRecord), {}) }))

/** My Cloud's lease for its bots, asked for in this computer's name. */
export function createLease({
  session,
  holder,
  computer,
}: {
  readonly session: () => Promise<OwnerSession>
  readonly holder: () => string | undefined
  readonly computer: () => string
}) {
  /** Asks that My Cloud may still hear. */
  let asking: Promise<unknown> = Promise.resolve()
  let isOurs = false

  return {
    /** My Cloud may rest for this computer. */
    mayHold: () => isOurs,
    /** Takes it, or keeps it for another two minutes. */
    ask(routines: Routines, timeoutMs: number): Promise<LeaseAnswer> {
      isOurs = true
      const asked = ask(routines, timeoutMs).catch((error): LeaseAnswer => ({ said: 'failed', reason: words(error) }))
      asking = Promise.all([asking, asked])
      return asked
    },
    /**
     * My Cloud runs the bots again, from where they are. Where nobody knows that, it leaves out what fell due until now.
     * With `forget`, this computer is no home of theirs any more.
     */
    async release(
      routines: Routines | undefined,
      { forget = false, at = session }: { forget?: boolean; at?: typeof session } = {},
    ) {
      // One that is still on its way would take it back.
      await asking
      const body = { v: 1, holder: holder(), release: true, ...(forget && { forget }), routines }
      const { ok, own, status } = await (await at()).call('POST', LEASE_ROUTE, body, { timeoutMs: RELEASE_MS })
      const heard = ok || (own && status === 404)
      if (heard) isOurs = false
      return heard
    },
    /** Which computers use My Cloud. */
    read: async () => (await session()).call('GET', LEASE_ROUTE, undefined, { timeoutMs: READ_MS }),
  }

  async function ask(routines: Routines, timeoutMs: number): Promise<LeaseAnswer> {
    const response = await (await session()).fetch(LEASE_ROUTE, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ v: 1, holder: holder(), computer: computer(), routines, inbox: true }),
      timeoutMs,
      wholeMs: timeoutMs,
    })
    const isAsleep = asleepAnswer(response)
    const answer = await readAnswer(response)
    if (isAsleep) return { said: 'asleep' }
    const held = answer.ok ? heldForm(answer.body) : undefined
    if (held) return { said: 'held', routines: held.routines }
    if (answer.own && answer.status === 404) return { said: 'none' }
    if (answer.own && answer.status === 409) {
      isOurs = false
      return { said: 'other', computer: (isRecord(answer.body) && sentence(answer.body.computer)) || '' }
    }
    return { said: 'failed', reason: errorIn(answer) ?? `My Cloud answered ${answer.status}.` }
  }
}
const RELEASE_MS = 10_000
const READ_MS = 30_000
export type Lease = ReturnType<typeof createLease>

export const othersTurn = (computer: string) =>
  `${computer || 'another computer'} runs the bots now; this computer waits`
/** Why an answer didn't give the lease. */
export const whyNot = (answer: LeaseAnswer) =>
  answer.said === 'failed' ? answer.reason : answer.said === 'none' ? 'it keeps none' : 'it is going to sleep'
