import * as v from 'valibot'
import { listOf, whole } from '../../../cloud/clouds/forms.ts'
import type { CloudAnswer, OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { DESCRIPTOR } from '../../../ground/server-identity.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { isAble } from '../../../places/places-together/who-answers.ts'
import { sentence } from '../../cloud-send/outcome.ts'
import { readCloudBots } from '../cloud-bots.ts'
import type { BothEnds, End } from './both-ends.ts'
import { comesHere, type PlaceMove } from './place-move.ts'
import { countText, refusalOf, sizeText } from './refusals.ts'
import { MARGIN_BYTES } from './room-look.ts'

/** The most that one bot may bring along. */
const LIMITS = { bytes: 5 * 1024 ** 3, files: 50_000 }

const size = whole(0, Number.MAX_SAFE_INTEGER)
const yes = lenient(v.literal(true))
const description = cleaner(
  v.object({ environmentId: v.string(), capabilities: v.fallback(v.record(v.string(), v.unknown()), {}) }),
)
const measured = cleaner(v.object({ bytes: size, files: size, cap: lenient(size), overCap: yes }))
const attachments = cleaner(v.object({ attachments: listOf(v.object({ size: lenient(size) }), 1_000_000) }))
const space = cleaner(v.object({ space: v.object({ freeBytes: size }) }))

/** What has to be true of both places before a bot moves between them. Each question fails with why it can't. */
export function createMayMove(
  move: PlaceMove,
  {
    session,
    ends,
    scope,
    t,
  }: {
    readonly session: (end: End) => Promise<OwnerSession>
    readonly ends: BothEnds
    /** Names this bot alone where it is. */
    readonly scope: () => Promise<string>
    readonly t: NativeText
  },
) {
  const { bot, team, from, to } = move
  const here = comesHere(move)
  const refuse = refusalOf(move, t)
  const keys = { from: from.key, to: to.key }

  /** Fails when it isn't answered well. */
  async function ask(end: End, route: string): Promise<unknown> {
    const answer = await (await session(end)).call('GET', route)
    if (!answer.ok) throw noAnswer(end, answer)
    return answer.body
  }
  const noAnswer = (end: End, { status, body }: Partial<CloudAnswer> = {}) =>
    Object.assign(new Error(sentence(Object(body).error) ?? t('native.home.localNoAnswer')), {
      status,
      ...(keys[end] !== 'computer' && { code: 'unreachable' }),
    })

  return {
    /** The bot as the place lists it that it leaves. */
    async isThere() {
      const found = readCloudBots(await ask('from', '/api/bots?messages=0')).find(({ id }) => id === bot.id)
      if (!found) throw refuse(here ? 'goneThere' : 'gone')
      if (found.defaultBot) throw refuse(here ? 'defaultThere' : 'default')
      if (found.chiefOfStaff) throw refuse('chief')
      const other = found.movedTo?.team
      if (other && other.id !== team.id) throw refuse('elsewhere', { other: sentence(other.name) ?? '' })
    },

    /** Both are who they were when the move began, and move single bots. */
    async bothMoveOne() {
      const both = await Promise.all([ask('from', DESCRIPTOR), ask('to', DESCRIPTOR)])
      const [source, target] = both.map(description)
      if (source?.environmentId !== from.environmentId || target?.environmentId !== to.environmentId)
        throw refuse('changed')
      for (const [end, place] of [['from', source] as const, ['to', target] as const]) {
        if (isAble(place, keys[end] === 'cloud' ? 'moveBack' : 'botMove')) continue
        if (keys[end] === 'cloud') throw refuse('updateCloud')
        if (keys[end] === 'computer') throw refuse('sharedHere')
        throw refuse(!(await ends.isShared(end)) ? 'update' : here ? 'sharedThere' : 'shared')
      }
    },

    /** How much goes, and whether there is room for it. */
    async measure(): Promise<NonNullable<PlaceMove['sized']>> {
      const answer = await (await session('from')).call('GET', `/api/bot-moves/${bot.id}/size`)
      if (answer.own && answer.status === 404 && keys.from === 'cloud') throw refuse('updateCloud')
      const own = answer.ok ? measured(answer.body) : undefined
      if (!own) throw noAnswer('from', answer)
      const limit = countText(LIMITS.files)
      if (own.overCap) throw refuse('overCap', { count: countText(own.cap ?? 0), limit })
      if (own.files > LIMITS.files) throw refuse('tooManyFiles', { count: countText(own.files), limit })

      const asked = `/api/cloud-send/chats?attachments=1&scope=${encodeURIComponent(await scope())}`
      const [listed, memory] = await Promise.all([
        ask('from', asked),
        ask('from', `/api/cloud-send/memory?bot=${bot.id}`),
      ])
      const attached = (attachments(listed)?.attachments ?? []).reduce((sum, { size = 0 }) => sum + size, 0)
      const bytes = own.bytes + attached + Buffer.byteLength(JSON.stringify(memory))
      if (bytes > LIMITS.bytes) throw refuse('tooBig', { size: sizeText(bytes), limit: sizeText(LIMITS.bytes) })

      const there = await (await session('to')).call('GET', `/api/cloud-send/files?bot=${bot.id}`)
      const free = there.ok ? space(there.body)?.space.freeBytes : undefined
      const needed = bytes + MARGIN_BYTES
      if (free !== undefined && free < needed)
        throw refuse(here ? 'noRoomHere' : 'noRoom', { free: sizeText(free), size: sizeText(needed) })
      return { bytes, files: own.files }
    },

    /** It is live where it went, and listed there like any other. */
    async livesThere() {
      const { ok, movedTo } = await ends.read('to')
      const listed = readCloudBots(await ask('to', '/api/bots?messages=0')).find(({ id }) => id === bot.id)
      if (!ok || movedTo || !listed || listed.movedTo) throw new Error(`${bot.name} is not live on ${team.name} yet.`)
    },
  }
}
