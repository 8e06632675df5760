import * as v from 'valibot'
import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { isWithin } from '../../../ground/clock.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { sentence } from '../../cloud-send/outcome.ts'
import type { Move } from '../move.ts'
import type { Rest } from './try.ts'

const BEAT_MS = 30_000
/** My Cloud goes on two minutes after the last ask. A silence shorter than that is sure to have changed nothing. */
const TRUSTED_MS = 90_000
const refusal = cleaner(v.object({ error: lenient(v.string()), computer: lenient(v.string()) }))

/** Has My Cloud rest, or answers nothing for one that can't. Asked again, it is the same rest. */
export async function letRest(move: Move): Promise<Rest | undefined> {
  if (move.rest) return move.rest
  const { needs, clock } = move
  const me = await needs.me()
  if (!me) throw new Error('This computer does not know which one it is yet.')
  const ask = (more: object = {}) =>
    askThere(move, 'POST', '/api/home-lease', { v: 1, holder: me.holder, computer: me.names[0] ?? '', ...more })

  let askedAt = clock.now()
  const first = await ask()
  if (first.status === 404 && first.own) return undefined
  if (!first.ok) throw cannotRest(first)

  let isBroken = false
  let callOff = () => {}
  const isLate = () => !isWithin(TRUSTED_MS, askedAt, clock.now())
  const rest: Rest = {
    async confirm() {
      const now = clock.now()
      const answer = await ask().catch(() => undefined)
      // This computer may have slept: My Cloud has worked on meanwhile, and gives the lease as if nothing had been.
      if (answer?.status === 409 || (answer?.ok && isLate())) isBroken = true
      if (answer?.ok) askedAt = now
      return answer?.ok ?? false
    },
    unbroken: () => !isBroken && !isLate(),
    leave() {
      callOff()
      if (move.rest === rest) move.rest = undefined
    },
    async end({ forget }) {
      rest.leave()
      await ask({ release: true, ...(forget && { forget }) }).catch(() => {})
    },
  }
  const beat = () => {
    callOff = clock.after(BEAT_MS, async () => {
      if (move.closed) return
      await rest.confirm()
      if (move.rest === rest) beat()
    })
  }
  move.rest = rest
  beat()
  return rest
}

function cannotRest({ status, body }: CloudAnswer) {
  const { error, computer } = refusal(body) ?? {}
  const other = `${sentence(computer) ?? 'Another computer'} runs the bots now.`
  return Object.assign(new Error(status === 409 ? other : (sentence(error) ?? 'My Cloud did not pause.')), { status })
}

/** A try to come home ends: My Cloud goes on, and the next try takes a new backup. */
export async function resume({ needs, journal, rest }: Move) {
  needs.keepHome?.drop()
  const wasHere = journal.read()?.keptFrom === 'back'
  // Whichever way the try ended, the bots work in one place.
  if (rest && wasHere)
    await needs.local.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' }).catch(() => {})
  await rest?.end({ forget: !wasHere })
}

export async function askThere({ needs }: Move, ...asked: [method: string, route: string, body?: unknown]) {
  const session = await needs.session()
  try {
    return await session.call(...asked)
  } finally {
    await session.close()
  }
}

/** What My Cloud answered, unless it refused. */
export async function readThere(move: Move, route: string, otherwise: string): Promise<unknown> {
  const { ok, status, body } = await askThere(move, 'GET', route)
  if (ok) return body
  throw Object.assign(new Error(sentence(refusal(body)?.error) ?? otherwise), { status })
}

/** This computer starts nothing until it is told that its bots run here. An older server knows no such wait. */
export async function waitHere({ needs }: Move) {
  const { ok, status } = await needs.local.call('POST', '/api/home-lease/here', { v: 1, state: 'waiting' })
  if (!ok && status !== 404) throw new Error('Marlzelk on this computer could not hold its bots.')
}
