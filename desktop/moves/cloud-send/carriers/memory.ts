import { hash } from 'node:crypto'
import * as v from 'valibot'
import { isRecord } from '../../../ground/forms.ts'
import { CloudSendError, failureOf, refusedError, type SendFailure } from '../outcome.ts'
import type { Pass } from '../pass.ts'

const ROUTE = '/api/cloud-send/memory'
const list = v.fallback(v.optional(v.array(v.unknown()), []), [])
const nothingLearned = { learned: [], removed: [] }
/** Of a journal. That of years takes longer on a slow line than one request may last. */
const ENTRIES_AT_ONCE = 500

/** Some of what bots remember: where it is read, how it goes, and what the person hears when it doesn't. */
interface Share extends Pick<SendFailure, 'key' | 'label'> {
  readonly bot?: string
  readonly parts: v.GenericSchema<unknown, object>
  readonly refused: string
  readonly tooMuch: string
}

const ofBot = (bot: string, label: string): Share => ({
  key: `memory:${bot}`,
  label,
  bot,
  parts: v.object({ files: list, journal: list }),
  refused: "My Cloud could not keep this bot's memory.",
  tooMuch: "My Cloud could not keep some of this bot's memory notes: they are too long.",
})
const OF_ALL: Share = {
  key: 'memory:shared',
  label: 'About me and teams',
  parts: v.object({
    about: v.fallback(v.optional(v.custom<object>(isRecord), nothingLearned), nothingLearned),
    teams: list,
  }),
  refused: "My Cloud could not keep what your bots learned and your teams' notes.",
  tooMuch: 'My Cloud has no room for some of what your bots learned about you.',
}

/** Adds what the bots remember to what they remember on the Cloud, and what they share. */
export const sendMemory = (pass: Pass) => sendMemoryOf(pass, [OF_ALL])

/** Adds what each bot remembers by itself. One that fails keeps no other from going. */
export async function sendMemoryOf(pass: Pass, more: readonly Share[] = []) {
  const { result } = pass
  result.memory = 0
  const bots = await pass.movedBots()
  for (const share of [...bots.map(({ id, name }) => ofBot(id, name)), ...more]) {
    try {
      await merge(pass, share)
    } catch (error) {
      const { key, label, refused } = share
      result.failed.push(failureOf({ key, kind: 'memory', label }, error, refused))
    }
  }
}

async function merge(
  { source, session, result, remembered = new Map() }: Pass,
  { key, bot, parts, refused, tooMuch }: Share,
) {
  const mine = v.parse(parts, await source.json(bot === undefined ? ROUTE : `${ROUTE}?bot=${bot}`))
  for (const [at, some] of [...stretches(mine)].entries()) {
    const stretch = `${session.origin} ${key} ${at}`
    const digest = hash('sha256', JSON.stringify(some))
    if (remembered.get(stretch) === digest) continue
    const answer = await session.call('POST', ROUTE, { v: 1, bot, ...some })
    if (!answer.ok) throw refusedError('refused', answer, refused)
    const merged = isRecord(answer.body) ? answer.body : {}
    for (const part of Object.keys(mine)) {
      const count = merged[part]
      if (Number.isSafeInteger(count)) result.memory = (result.memory ?? 0) + Number(count)
    }
    if (Array.isArray(merged.failed) && merged.failed.length) {
      throw new CloudSendError('refused', tooMuch, { final: true })
    }
    remembered.set(stretch, digest)
  }
}

/** The oldest entries go first, and notes last: one that is too long keeps no entry back. */
function* stretches(mine: object) {
  const journal = v.parse(list, Object(mine).journal)
  let at = 0
  for (; journal.length - at > ENTRIES_AT_ONCE; at += ENTRIES_AT_ONCE)
    yield { files: [], journal: journal.slice(at, at + ENTRIES_AT_ONCE) }
  yield at ? { ...mine, journal: journal.slice(at) } : mine
}
