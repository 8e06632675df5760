import * as v from 'valibot'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { Clock } from '../../../ground/clock.ts'
import { onFirstUse } from '../../../ground/first-use.ts'
import { cleaner } from '../../../ground/forms.ts'
import type { Log } from '../../../ground/log.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { itemKey } from '../../cloud-send/kinds.ts'
import { sendAnew } from '../../cloud-send/send-anew.ts'
import type { SendRecords } from '../../cloud-send/send-records.ts'
import type { CloudSendSnapshot } from '../../cloud-send/snapshot.ts'
import { BOT_MOST_BYTES, botOnlySession, botOnlySource, noSecret } from './bot-only.ts'
import type { End } from './both-ends.ts'
import type { PlaceMove } from './place-move.ts'

/** A pair of places has a file of its own, so it says which they are. */
const PAIR = 'place'

const scoped = cleaner(v.object({ scope: v.string() }))

export interface BotSendNeeds {
  readonly session: (end: End) => Promise<OwnerSession>
  /** What sends from the first place to the second remember. */
  readonly records: (from: string, to: string) => SendRecords
  readonly onSent?: (snapshot: CloudSendSnapshot) => void
  readonly clock: Clock
  readonly now?: () => number
  readonly log: Log
  readonly t: NativeText
}

/** Carries a bot, with all that belongs to it, from one place to another. */
export function createBotSend(
  { bot, from, to }: Pick<PlaceMove, 'bot' | 'from' | 'to'>,
  { session, records, onSent, clock, now, log, t }: BotSendNeeds,
) {
  const went = records(from.environmentId, to.environmentId)
  let asked: Promise<string> | undefined
  const others = new Set<string>()

  /** Names this bot alone where it is. */
  function scope(): Promise<string> {
    asked ??= askScope()
    return asked
  }
  async function askScope() {
    const answer = await (await session('from')).call('POST', '/api/cloud-send/scope', { v: 1, bots: [bot.id] })
    const token = answer.ok && scoped(answer.body)?.scope
    if (!token) throw new Error('The place where the bot is did not say what belongs to it.')
    return token
  }

  /** Most people never move a bot, while pages ask at each start whether one is on its way. */
  const sending = onFirstUse(async () => {
    const [{ createCarriers }, { createCloudSend }] = await Promise.all([
      import('../../cloud-send/carriers/carriers.ts'),
      import('../../cloud-send/cloud-send.ts'),
    ])
    followFiles(records(to.environmentId, from.environmentId), went)
    const only = { bot: bot.id, others, comesHere: to.key === 'computer' }
    return createCloudSend({
      source: {
        ask: botOnlySource(async (route, how) => (await session('from')).fetch(route, how), only),
        secret: noSecret,
        mostBytes: BOT_MOST_BYTES,
      },
      cloud: {
        origin: () => PAIR,
        asleep: () => false,
        read: async (route) => (await session('to')).call('GET', route),
        open: async () =>
          botOnlySession(await session('to'), {
            ...only,
            from: { id: from.id, name: from.name },
            origin: PAIR,
            log,
          }),
      },
      records: went,
      carriers: createCarriers({ clock }),
      ...(onSent && { onChange: onSent }),
      t,
      clock,
      ...(now && { now }),
    })
  })

  return {
    scope,
    /** Whether a pass found that another bot has this where the bot goes. */
    isAnothers: (key: string) => others.has(key),
    /** One pass of all that belongs to it. */
    pass: async ({ final }: { readonly final: boolean }) =>
      (await sending.open()).send({ reason: 'move', final, scope: await scope() }),
    check: async (stopped: () => boolean) => (await sending.open()).check({ scope: await scope(), stopped }),
    /** The other place has no such bot: what went there before goes again. */
    goAnew() {
      const record = went.cloud(PAIR)
      const isKnown = (['sent', 'off'] as const).some((name) => record.get(name, itemKey.bot(bot.id)) !== undefined)
      if (isKnown) sendAnew(record)
    },
  }
}

/**
 * What the last move the other way brought here is what lies here, unless somebody changed it since: it may be replaced.
 * Otherwise each way back would leave an old file beside each new one.
 */
function followFiles(back: SendRecords, there: SendRecords) {
  const [brought, known] = [back.cloud(PAIR), there.cloud(PAIR)]
  const files = [...brought.all('files')]
  known.atOnce(() => {
    for (const [path, sha256] of files) known.put('files', path, sha256)
  })
  brought.atOnce(() => {
    for (const [path] of files) brought.put('files', path, undefined)
  })
}
