import * as v from 'valibot'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { PlaceKey } from '../../../places/places-together/listed-bots.ts'
import { CloudSendError, sentence } from '../../cloud-send/outcome.ts'
import type { MoveSides } from '../move-engine.ts'
import { isHeld } from '../move-record.ts'
import { type BotSendNeeds, createBotSend } from './bot-send.ts'
import { createBothEnds, type End, isDeletedAt, isNobody, orderOf, refused, type Said } from './both-ends.ts'
import { calledOff, type Gate } from './gate.ts'
import { createMayMove } from './may-move.ts'
import { type MovePlace, unreachable } from './move-place.ts'
import { comesHere, isDecided, type PlaceMove } from './place-move.ts'
import { MoveRefused, refusalOf } from './refusals.ts'

/** Well within the half hour after which a place lets go by itself. */
const RENEW_MS = 300_000
const NAMES_MAX = 20

interface Needs extends Omit<BotSendNeeds, 'session'> {
  /** Nothing while a place can't be named, or isn't proved. */
  readonly place: (key: PlaceKey) => MovePlace | undefined
  /** The person took the other place off this app, or it is a Cloud that has ended. */
  readonly isGone: () => boolean
  /** The bot has a copy on the My Cloud of an account that waits on this computer: only that account can stop it. */
  readonly isAnothers: () => Promise<boolean>
  /** The move as it is on disk now. */
  readonly read: () => PlaceMove | undefined
  /** Changes it there at one stroke. */
  readonly note: (change: Partial<PlaceMove>) => void
  /** Decides the switch, unless the person called the move off before. */
  readonly decide: () => boolean
  readonly gate: Gate
}

/** One run of a bot's move between this computer and another place of the person's. */
export function betweenPlaces(move: PlaceMove, needs: Needs): MoveSides {
  const { place, isGone, isAnothers, read, note, decide, gate, clock, log, t } = needs
  const { bot, team, from, to } = move
  const here = comesHere(move)
  const refuse = refusalOf(move, t)
  const order = orderOf(move)
  const about = { from, to }

  function placeAt(end: End): MovePlace {
    const { key, environmentId } = about[end]
    const found = place(key)
    if (!found) throw key === 'computer' ? new Error(t('native.home.localNoAnswer')) : unreachable('No answer.')
    if (found.environmentId !== environmentId) throw refuse('changed')
    return found
  }
  const open: { [one in End]?: Promise<OwnerSession> } = {}
  const session = async (end: End) => {
    open[end] ??= placeAt(end).open(gate)
    return open[end]
  }
  const ends = createBothEnds(move, { session, held: () => read()?.held })
  const send = createBotSend(move, { ...needs, session, clock: gate.clock })
  const may = createMayMove(move, { session, ends, scope: send.scope, t })

  /** Work that ends with the person's word, and whose failure is kept so that it can be said in any language. */
  async function step<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      gate.assert()
      const result = await work()
      gate.assert()
      return result
    } catch (error) {
      gate.assert()
      const reason: unknown = asRefusal(error)
      note(
        reason instanceof MoveRefused
          ? { code: reason.code, params: reason.params }
          : { code: codeOf(reason), params: undefined },
      )
      throw reason
    }
  }
  /** A server that isn't the same, or the person's alone any more, said so as it was signed in to. */
  function asRefusal(error: unknown) {
    const { code } = Object(error)
    if (code === 'other_server') return refuse('changed')
    return code === 'not_own' ? refuse(here ? 'sharedThere' : 'shared') : error
  }
  function codeOf(error: unknown) {
    const { code } = Object(error)
    // A send speaks of its two sides, whichever of them is this computer.
    const farSilence = error instanceof CloudSendError && here ? 'local' : 'unreachable'
    if (code === farSilence) return 'unreachable'
    return code === 'signed_out' ? code : 'failed'
  }

  /** The place where it lived was put back to a day before it came: what is here is all that is left of it. */
  let isLeftHere = false
  async function hasOnlyCopy() {
    const { movedTo } = await ends.read('to')
    return movedTo?.team?.id === from.id && isDeletedAt(await session('from'), bot.id)
  }

  /** A place from which the bot was removed on its way lacks nothing that it knows of, and the bot would be nowhere. */
  async function isExpected() {
    const said = await ends.read('to')
    if (isNobody(said)) throw refused(said)
  }

  /** The same hold keeps its time. Another one means that the bot may have worked in between. */
  async function stillHeld() {
    const holdAt = read()?.holdAt
    if (holdAt === undefined) return
    const { ok, movedTo } = await ends.write('hold')
    if (ok && movedTo?.at === holdAt) return
    throw Object.assign(new Error(`${from.name} let go of ${bot.name} while the move waited.`), { restart: true })
  }

  /** Keeps the hold for as long as the work takes. */
  async function whileHeld<Result>(work: () => Promise<Result>): Promise<Result> {
    if (!order.lapses) return work()
    await stillHeld()
    let lost: unknown
    const renew = (): (() => void) =>
      clock.after(RENEW_MS, () => {
        stillHeld().catch((error) => {
          if (error.restart) lost = error
        })
        off = renew()
      })
    let off = renew()
    try {
      const result = await work()
      if (lost) throw lost
      return result
    } finally {
      off()
    }
  }

  /** Asks an end to let go, on the strength of a sign-in that no cancel closes. */
  async function end(at: End) {
    const { key, environmentId } = about[at]
    const found = place(key)
    if (!found) throw unreachable('No answer.')
    // Another one in its place holds nothing of this move's.
    if (found.environmentId !== environmentId) return
    const session = await found.open().catch((error) => {
      if (error.code !== 'other_server') throw error
    })
    if (!session) return
    const route = `/api/bot-moves/${bot.id}`
    const line = await session.call('GET', route)
    const { movedTo } = Object(line.body)
    // Another computer of the person's may hold it, for a way of its own.
    if (line.ok && movedTo?.team?.id !== (at === 'from' ? team : from).id) return
    const { ok, own, status, body } = await session.call('DELETE', route)
    const isLetGo = ok || (isNobody({ own, status }) && (await isDeletedAt(session, bot.id)))
    if (!isLetGo) throw new Error(sentence(Object(body).error) ?? `status ${status}`)
  }

  return {
    prepare: () =>
      step(async () => {
        if (!here && (await isAnothers())) throw refuse('anotherAccount')
        await may.isThere().catch(async (error) => {
          isLeftHere = error.code === 'goneThere' && (await hasOnlyCopy())
          if (!isLeftHere) throw error
        })
        if (isLeftHere) return { there: true }
        await may.bothMoveOne()
        // On disk before the other place is asked for anything: it has to be let go of, too.
        const sized = read()?.sized ?? (await may.measure())
        return { sized, there: true }
      }),
    begin: () =>
      step(async () => {
        const { ok, own, status, movedTo, ...said } = await ends.read('to')
        // The copy makes it there, held from its first moment.
        if (isNobody({ own, status })) {
          send.goAnew()
          return { name: bot.name }
        }
        if (!ok) throw Object.assign(refused({ ...said, ok, own, status }), status === 403 && { code: 'signed_out' })
        if (!movedTo) throw refuse(here ? 'alreadyThereHere' : 'alreadyThere')
        // What was on as it left is on again.
        if (isLeftHere) note({ held: read()?.held ?? movedTo.held })
        const answer = await ends.write('await')
        if (answer.ok) return { name: bot.name, ...(isLeftHere && { done: true }) }
        if (answer.status === 400) throw refuse('update')
        if (answer.shared) throw refuse(here ? 'sharedHere' : 'shared')
        // Only that is the place's word on the bot: one that is busy or full may take it later.
        if (answer.status === 409) throw refuse(here ? 'alreadyThereHere' : 'alreadyThere')
        throw refused(answer)
      }),
    carry: ({ final }) =>
      step(async () => {
        const pass = () => send.pass({ final })
        if (!final) return pass()
        const sent = await whileHeld(pass)
        // What the place that it leaves says was on there is switched on with it.
        note({ held: read()?.held?.filter((key) => !send.isAnothers(key)) })
        return sent
      }),
    arrived: () =>
      step(async () => {
        const { ok } = await whileHeld(() => send.check(gate.cancelled))
        if (!ok) note({ code: 'failed', params: undefined })
        await isExpected()
        return ok
      }),
    hold: () =>
      step(async () => {
        const answer = await ends.write('hold')
        const { ok, status, busy, shared, movedTo } = answer
        if (status === 409 && busy !== undefined) return { busy }
        if (shared) throw refuse(here ? 'sharedThere' : 'sharedHere')
        if (!ok || !movedTo) throw refused(answer)
        if (order.lapses) note({ holdAt: movedTo.at })
        return { held: movedTo.held ?? [] }
      }),

    async switchOn() {
      if (isGone()) {
        log(`place move: ${bot.id} lives on here, since the other place went away during the switch`)
        // It came whole, and nobody can ask that place whether it has let go.
        if (here && decide()) return
        note({ switching: undefined, cancelled: true })
        throw Object.assign(calledOff(), { restart: true })
      }
      if (!read()?.switching) {
        const ready = async () => {
          await may.isThere()
          await may.bothMoveOne()
          await isExpected()
          if (order.lapses) await stillHeld()
        }
        await step(ready).catch(startAgain)
      }
      if (!decide()) throw Object.assign(calledOff(), { restart: true })
      const answer = await ends.switch(order.first)
      if (answer.ok) return
      if (answer.held !== false) throw refused(answer, `${here ? from.name : team.name} did not answer.`)
      if (await ends.hasTaken(order.first)) return
      note({ switching: undefined, code: 'failed', params: undefined })
      startAgain(refused(answer, 'The copy was no longer held.'))
    },

    async leaveLine() {
      const answer = await ends.complete(order.second)
      if (here) note({ offHere: offHere(answer) })
      // Nobody can ask a place that the person gave up.
      if (here || !isGone()) await may.livesThere()
    },

    async letGo() {
      const current = read() ?? move
      if (isDecided(current)) throw new Error('A move at its switch only goes forward.')
      if (!here) {
        // Once all bots have left this computer, it lets go of none any more.
        if (isHeld(current)) await end('from')
        if (!current.there || isGone()) return
        // What came there stays hidden in any case.
        await end('to').catch((error) =>
          log(`place move: ${to.key} keeps a copy of ${bot.id} held (${reasonOf(error)})`),
        )
        return
      }
      if (current.there) await end('to')
      if (!isGone()) await end('from')
      if (current.holdAt !== undefined) note({ holdAt: undefined })
    },
    close: async () => gate.close(),
  }
}

const startAgain = (error: unknown): never => {
  throw Object.assign(error as Error, { restart: true })
}

const listed = v.pipe(
  v.fallback(v.optional(v.array(v.unknown()), []), []),
  v.transform((given) => given.flatMap((one) => sentence(Object(one).name ?? one) ?? []).slice(0, NAMES_MAX)),
)
const off = v.object({ webhooks: listed, mcpServers: listed })
/** What was on where the bot was and stays off here, by name. */
function offHere({ arrived }: Said): PlaceMove['offHere'] {
  const { webhooks, mcpServers: tools } = v.parse(off, arrived?.offHere ?? {})
  return webhooks.length + tools.length ? { webhooks, tools } : undefined
}
