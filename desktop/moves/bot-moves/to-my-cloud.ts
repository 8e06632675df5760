import * as v from 'valibot'
import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import type { CloudSend } from '../cloud-send/cloud-send.ts'
import { itemKey } from '../cloud-send/kinds.ts'
import { botsAmong, readSummary } from '../cloud-send/summary.ts'
import { readAutomation, switchOn } from '../one-home/automations.ts'
import { refuseWithoutFiles } from '../one-home/failure.ts'
import type { LeaseUser } from '../one-home/move-lease.ts'
import type { HomeHere } from '../one-home/needs.ts'
import { botsOf, choiceIn, type Notes } from './chosen-record.ts'
import { readCloudBots } from './cloud-bots.ts'
import { heldBot } from './held-bot.ts'
import type { linesThere } from './lines-there.ts'
import type { MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'
import { refusal } from './refusal.ts'
import { cloudOf } from './whose-cloud.ts'

/** How often a Cloud is asked for this computer's turn while another one moves. */
const TURN_MS = 60_000

const scopeForm = cleaner(v.object({ scope: v.pipe(v.string(), v.nonEmpty()) }))
const folders = cleaner(v.object({ bots: v.array(v.object({ id: v.string(), cwd: lenient(v.string()) })) }))

interface Needs {
  readonly notes: Notes
  readonly local: Pick<HomeHere, 'call' | 'json'>
  readonly send: Pick<CloudSend, 'send' | 'check' | 'letGo' | 'setItem'>
  /** The move's own Cloud, signed in as the person. Fails while My Cloud is another one. */
  readonly session: () => Promise<OwnerSession>
  /** Its address. Fails just so. */
  readonly origin: () => string
  /** That Cloud is gone for good. */
  readonly isLost: () => boolean
  readonly lines: ReturnType<typeof linesThere>
  readonly turn: LeaseUser
  /** Whether another kind of move carries this bot by now. */
  readonly goesElsewhere: (botId: string) => boolean
  readonly computer: () => Promise<string>
  /** The app is closing, or the person called the move off. */
  readonly isOver: () => boolean
  readonly closed: () => void
  readonly clock: Clock
  readonly log: Log
}

/** Chosen bots of this computer's and My Cloud, for one run of their move. */
export function toMyCloud(move: BotMove, needs: Needs): MoveSides {
  const { notes, local, send, session, lines, turn, isOver, clock, log } = needs
  let scope: Promise<string> | undefined
  const now = () => notes.now(move)
  /** Each bot at this computer, held and let go of by itself. */
  const held = () => botsOf(now()).map((bot) => heldBot({ ...move, bot }, async () => local, { cloud: cloudOf(move) }))

  /** This computer's server keeps it only until it ends. */
  function chosen(): Promise<string> {
    scope ??= askForScope()
    return scope
  }
  async function askForScope() {
    // Another move may have taken one along since this one was stopped.
    const bots = botsOf(now()).flatMap(({ id }) => (needs.goesElsewhere(id) ? [] : id))
    const answer = await local.call('POST', '/api/cloud-send/scope', { v: 1, bots })
    const name = answer.ok && scopeForm(answer.body)?.scope
    if (!name) throw noAnswer(answer)
    return name
  }
  const pass = async () => ({ scope: await chosen(), to: needs.origin() })

  /** What a move carries of these bots. */
  async function itemsHere() {
    const answer = await local.call('GET', `/api/cloud-send?move=1&scope=${encodeURIComponent(await chosen())}`)
    const listed = answer.ok ? readSummary(answer.body) : undefined
    if (!listed) throw noAnswer(answer)
    return listed.items
  }

  return {
    async prepare() {
      const carried = botsAmong(await itemsHere())
      const bots = botsOf(now()).filter(({ id }) => carried.has(id))
      if (!bots.length) throw Object.assign(new Error('These bots have nothing to move yet.'), { final: true })
      // Whatever became of an earlier copy on My Cloud, the person wants them there now.
      for (const { id } of bots) send.setItem(itemKey.bot(id), true)
      return { bots: [...bots] }
    },
    async begin() {
      // Nobody else's Cloud hears of it.
      needs.origin()
      for (let other = await turn.take(); other; other = await turn.take()) {
        log(`bot move: waiting for ${other.name || 'another computer'} to finish moving to My Cloud`)
        await wait(clock, TURN_MS)
        if (isOver()) throw new Error('The move ended before its turn came.')
      }
      await lines.hold()
      return {}
    },
    carry: async ({ final }) => refuseWithoutFiles(await send.send({ reason: 'move', final, ...(await pass()) })),
    async arrived() {
      return isWholeThere(await send.check(await pass())) && (await areThere())
    },

    async hold() {
      needs.origin()
      // Whoever has the turn by now, these bots are as good as there.
      await turn.take().catch(() => {})
      const on: string[] = []
      for (const bot of held()) {
        if (isOver()) throw new Error('Everything is moving instead.')
        const answer = await bot.hold()
        if ('busy' in answer) return answer
        on.push(...answer.held)
      }
      return { held: on }
    },
    async letGo() {
      const ends = await Promise.allSettled(held().map((bot) => bot.letGo()))
      const bots = botsOf(now())
      for (const [at, end] of ends.entries()) {
        // A computer that has stopped refuses this also for a bot that is free.
        if (end.status === 'rejected' && !(await isFree(bots[at]?.id))) throw end.reason
      }
    },

    async switchOn() {
      if (needs.isLost()) throw Object.assign(new Error('My Cloud is gone.'), { restart: true })
      const cloud = await session()
      const events = [...(await itemsHere()).values()].filter(({ kind }) => kind === 'app-event')
      if (!(await send.letGo(new Set(events.map(({ key }) => key)))))
        throw new Error("An app's events can't be let go of here yet.")
      const { held: keys = [] } = now()
      for (const key of keys) {
        const request = switchOn(key)
        if (!request) continue
        const answer = await cloud.call(request.method, request.route, request.body)
        // One that was deleted there stays deleted.
        if (!answer.ok && !(answer.own && answer.status === 404))
          throw refusal(answer, 'My Cloud did not switch on an automation.')
      }
      await lines.makeLive()
      const webhooks = keys.map(readAutomation).flatMap((one) => (one?.kind === 'webhook' ? one.id : []))
      const answer = await cloud.call('POST', '/api/cloud-send/arrived', {
        v: 1,
        computer: await needs.computer(),
        webhooks,
      })
      if (!answer.ok) throw refusal(answer, 'My Cloud did not finish the move.')
      notes.note(move, { lend: await workingFolders() })
    },
    async leaveLine() {
      for (const bot of held()) await bot.leaveLine()
    },
    async close() {
      await turn.release().catch(() => {})
      await lines.letGo()
      needs.closed()
    },
  }

  /** A Cloud that was emptied lacks nothing that it knows of, and these bots would then be nowhere. */
  async function areThere() {
    const answer = await (await session()).call('GET', '/api/bots?messages=0')
    if (!answer.ok) throw refusal(answer, 'My Cloud did not answer.')
    const { returning = [] } = choiceIn(now())
    const there = readCloudBots(answer.body).filter(({ id, movedTo }) => !movedTo || returning.includes(id))
    return botsOf(now()).every(({ id }) => there.some((bot) => bot.id === id))
  }

  async function isFree(bot = '') {
    const answer = await local.call('GET', `/api/bot-moves/${bot}`).catch(() => undefined)
    return answer?.ok === true && !Object(answer.body).movedTo
  }

  async function workingFolders(): Promise<string[]> {
    const { keepFolders } = choiceIn(now())
    if (keepFolders === false) return []
    const listed = folders(await local.json('/api/bots?messages=0').catch(() => undefined))?.bots ?? []
    const mine = new Set(botsOf(now()).map(({ id }) => id))
    return [...new Set(listed.flatMap(({ id, cwd }) => (cwd && mine.has(id) ? cwd : [])))]
  }
}

/** Where the person wrote on both sides, My Cloud may go on showing what they wrote there: the rest is there as well. */
const isWholeThere = ({ ok, gaps, chats, attachments, secrets }: MoveCheck) =>
  ok ||
  ([...Object.values(gaps), attachments, secrets.differs, secrets.missing].every((missing) => missing.length === 0) &&
    chats.every(({ missing, unstamped }) => missing + unstamped === 0))

const noAnswer = ({ status }: CloudAnswer) =>
  Object.assign(new Error('Marlzelk on this computer did not answer.'), { status })
