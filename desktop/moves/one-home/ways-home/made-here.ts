import * as v from 'valibot'
import { cleaner, isRecord } from '../../../ground/forms.ts'
import { botUpdate } from '../../cloud-send/bots.ts'
import { BOT_PARTS, isSendKind, type SendKind } from '../../cloud-send/kinds.ts'
import { isOn } from '../../cloud-send/moved-items.ts'
import { COPIES_ROUTE, copyRoute } from '../../cloud-send/own-copy.ts'
import type { SourceBot } from '../../cloud-send/pass.ts'
import { readSummary } from '../../cloud-send/summary.ts'
import type { CloudAnswer } from '../../cloud-sessions/owner-session.ts'
import { switchOn } from '../automations.ts'
import type { HomeHere } from '../needs.ts'

/** Bots come first: automations need theirs. */
const KINDS: readonly SendKind[] = ['bot', 'routine', 'call', 'webhook']
const record = v.looseObject({})
const botsForm = cleaner(v.object({ bots: v.array(v.looseObject({ id: v.string() })) }))
const copyForm = cleaner(v.looseObject({ record }))
/** A bot as this computer lists it, or an automation with its runs. */
export const madeForm = v.object({ key: v.string(), copy: record })
type Made = v.InferOutput<typeof madeForm>

const kindOf = (key: string) => key.slice(0, key.indexOf(':'))

/** The bots that are here, and what they do by themselves. */
export async function keysHere({ json }: Pick<HomeHere, 'json'>): Promise<string[]> {
  const summary = readSummary(await json('/api/cloud-send?move=1'))
  if (!summary) throw new Error('Marlzelk on this computer did not answer.')
  return KINDS.flatMap((kind) => [...summary.items.values()].flatMap((item) => (item.kind === kind ? item.key : [])))
}

/** What the person made here that wasn't known. */
export async function madeHere({ json }: Pick<HomeHere, 'json'>, known: readonly string[]): Promise<Made[]> {
  const fresh = (await keysHere({ json })).filter((key) => !known.includes(key))
  const bots = fresh.length ? botsForm(await json('/api/bots?messages=0'))?.bots : []
  const made: Made[] = []
  for (const key of fresh) {
    const copy =
      kindOf(key) === 'bot' ? bots?.find(({ id }) => key === `bot:${id}`) : copyForm(await json(copyRoute(key)))
    if (copy) made.push({ key, copy })
  }
  return made
}

/** Makes it again. An automation that came already may still be off. Answers whether nothing is left to make. */
export async function makeAgain(local: Pick<HomeHere, 'json' | 'call'>, made: readonly Made[]): Promise<boolean> {
  if (!made.length) return true
  const here = await keysHere(local)
  for (const { key, copy } of made.filter(({ key }) => kindOf(key) !== 'bot' || !here.includes(key))) {
    const kind = kindOf(key)
    const { record, runs, dataDir } = copy
    const answer =
      kind === 'bot'
        ? await local.call('POST', '/api/bots', newBot(copy as unknown as SourceBot))
        : await local.call('PUT', COPIES_ROUTE, { v: 1, key, dataDir, record, runs })
    if (mayComeLater(answer)) return false
    const request = answer.ok && isSendKind(kind) && isRecord(record) && isOn(kind, record) && switchOn(key)
    if (request && mayComeLater(await local.call(request.method, request.route, request.body))) return false
  }
  return true
}

const newBot = (bot: SourceBot) => ({
  ...botUpdate(bot, Object.keys(BOT_PARTS) as (keyof typeof BOT_PARTS)[]),
  id: bot.id,
  threadId: bot.threadId,
  useDefaults: false,
})

/** What is refused for good keeps nothing else back. */
const mayComeLater = ({ ok, own, status }: CloudAnswer) => !ok && (!own || status >= 500 || status === 429)
