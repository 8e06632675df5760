import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, isRecord, lenient } from '../../../ground/forms.ts'
import { succeeds } from '../../../ground/steps.ts'
import { BOT_PARTS, EMPTY, itemKey, MOVE_BOT_PARTS, PICTURE_PART, type PlanRow } from '../kinds.ts'
import { oncePerPass } from '../once-per-pass.ts'
import { CloudSendError, failureOf, mayPass, refusedError } from '../outcome.ts'
import type { Carry, Pass, SourceBot } from '../pass.ts'
import { sendMemoryNotes } from './memory-notes.ts'
import { sendMoveFields } from './move-fields.ts'
import { installSkill } from './skills.ts'

const NAME_MAX = 80
const MODEL_FIELDS = ['instanceId', 'model', 'effort', 'variant']
const PICTURE = /^\/api\/attachments\/[A-Za-z0-9-]{1,80}\.(png|jpg|gif|webp)$/
const PICTURE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
}
const readStored = cleaner(v.object({ path: v.string() }))

type BotPart = keyof typeof BOT_PARTS
const isBotPart = (part: string): part is BotPart => Object.hasOwn(BOT_PARTS, part)
const isMovePart = (part: string) => Object.hasOwn(MOVE_BOT_PARTS, part)

/** The parts of one bot that the Cloud didn't take, and those among them that it may take next time. */
interface Left {
  readonly refused: Set<string>
  readonly again: Set<string>
}

/** A bot that the Cloud lacks goes whole, with its skills; of one that it has, the parts that wait. */
export const sendBot: Carry = async (pass, row) => {
  const bot = (await pass.bots()).get(row.key.slice(itemKey.bot('').length))
  if (!bot) throw new CloudSendError('gone', 'This bot is no longer on this computer.')
  await (row.state === 'only-here' ? addBot : updateBot)(pass, row, bot)
}

async function addBot(pass: Pass, { key }: PlanRow, bot: SourceBot) {
  const keptModel = await makeBot(pass, key, bot)
  const left: Left = { refused: new Set(), again: new Set() }
  const parts = Object.keys(BOT_PARTS).filter((part) => part !== 'name' && (part !== 'model' || keptModel))
  await sendParts(pass, bot, [...parts, ...Object.keys(MOVE_BOT_PARTS), PICTURE_PART], left)

  const listed = [...(pass.here.get(key)?.parts.keys() ?? [])]
  markDone(pass, key, listed, left)
  pass.result.bots.push(bot.name)
  if (isRecord(bot.modelSelection) && !keptModel) left.refused.add('model')
  note(pass, bot, left)
  await sendItsSkills(pass, bot)
  if (!pass.move) await sendItsNotes(pass, bot)
}

/** Answers whether the Cloud took the bot's model. Without it, the bot gets an engine of the Cloud's own. */
async function makeBot(pass: Pass, key: string, bot: SourceBot): Promise<boolean> {
  const modelSelection = modelOf(bot)
  const asked = {
    id: bot.id,
    // In a team it gets a chat of the team's own.
    ...(!pass.team && { threadId: bot.threadId }),
    name: await arrivingName(pass, bot),
    useDefaults: false,
  }
  const make = (more = {}) => pass.session.call('POST', '/api/bots', { ...asked, ...more })
  pass.making(key)
  const first = await make(modelSelection && { modelSelection, requireAvailableModel: true })
  const retried = modelSelection && first.status === 400
  const answer = retried ? await make() : first
  if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not add this bot.')
  pass.made(key)
  return Boolean(modelSelection) && !retried
}

async function updateBot(pass: Pass, { key, parts = [] }: PlanRow, bot: SourceBot) {
  const isNew = pass.record.get('created', key)
  const left: Left = { refused: new Set(), again: new Set() }
  pass.begin(key, parts)
  await sendParts(pass, bot, parts, left)

  markDone(pass, key, parts, left)
  if (left.refused.size < parts.length) pass.result.updatedBots.push(bot.name)
  note(pass, bot, left)
  if (isNew && !pass.move) await sendItsNotes(pass, bot)
}

/** What was refused outright counts as gone, too: it goes again once it changes here. */
function markDone(pass: Pass, key: string, parts: readonly string[], { again }: Left) {
  const went = parts.filter((part) => !again.has(part))
  if (!again.size) pass.done(key, { parts })
  else if (went.length) pass.done(key, { parts: went, again: true })
}

/** Beside a bot of the Cloud's own with the same name, a moved one is called by this computer's as well. */
async function arrivingName(pass: Pass, { name, defaultBot }: SourceBot): Promise<string> {
  if (pass.team) return pass.team.name
  if (!pass.move || !pass.computer) return name
  const plain = (text: string) => text.trim().toLocaleLowerCase()
  const mine = await pass.bots()
  const isTaken = (await botsThere(pass)).some(
    (other) => !mine.has(other.id) && plain(other.name) === plain(name) && !(defaultBot && other.defaultBot),
  )
  if (!isTaken) return name
  return `${name} (${pass.computer})`.slice(0, NAME_MAX).replace(/[\uD800-\uDBFF]$/, '')
}

const readBots = cleaner(
  v.object({
    bots: listOf(
      v.object({ id: v.string(), name: v.string(), defaultBot: lenient(v.boolean()) }),
      Number.POSITIVE_INFINITY,
    ),
  }),
)
const botsThere = oncePerPass(async ({ session }) => {
  const answer = await session.call('GET', '/api/bots?messages=0').catch(() => undefined)
  return readBots(answer?.body)?.bots ?? []
})

async function sendParts(pass: Pass, bot: SourceBot, parts: readonly string[], left: Left) {
  const own = parts.filter(isBotPart)
  if (own.length) await sendFields(pass, bot, own, left)
  const moveOnly = pass.move ? parts.filter(isMovePart) : []
  const refusal = await sendMoveFields(pass, bot.id, moveOnly)
  if (refusal) for (const part of moveOnly) refuse(left, part, refusal)
  if (parts.includes(PICTURE_PART)) await sendPicture(pass, bot, left)
}

/** All parts at once, or one by one when the Cloud doesn't take them so: one bad part keeps no other back. */
async function sendFields({ session }: Pass, bot: SourceBot, parts: readonly BotPart[], left: Left) {
  const update = (fields: object) => session.call('PATCH', botRoute(bot), fields)
  if ((await update(botUpdate(bot, parts))).ok) return
  for (const part of parts) {
    const fields = botUpdate(bot, [part])
    if (!Object.keys(fields).length) continue
    const answer = await update(fields)
    if (!answer.ok) refuse(left, part, answer)
  }
}

/** A bot's parts as a Cloud's update takes them. What this computer has no value for stays the Cloud's own. */
function botUpdate(bot: SourceBot, parts: readonly BotPart[]) {
  const update = withValues(
    bot,
    parts.flatMap((part) => [...BOT_PARTS[part]]),
  )
  // A way to approve that was made for this computer means nothing elsewhere.
  if (update.approvalMode === 'custom') delete update.approvalMode
  const model = modelOf(bot)
  if (!('modelSelection' in update) || !model) return update
  return { ...update, modelSelection: model, requireAvailableModel: true }
}

const modelOf = ({ modelSelection }: SourceBot) =>
  isRecord(modelSelection) ? withValues(modelSelection, MODEL_FIELDS) : undefined
const withValues = (fields: Readonly<Record<string, unknown>>, names: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(names.flatMap((name) => (fields[name] == null ? [] : [[name, fields[name]]])))

/** Each server keeps a picture under a name of its own, so the bytes go first. */
async function sendPicture({ here, source, session }: Pass, bot: SourceBot, left: Left) {
  const route = typeof bot.avatarUrl === 'string' ? bot.avatarUrl : ''
  const type = PICTURE_TYPES[PICTURE.exec(route)?.[1] ?? '']
  if (!type) return
  const bytes = await source.bytes(route).catch(() => undefined)
  if (!bytes) {
    left.refused.add(PICTURE_PART)
    // Its server hashed the bytes a moment ago, so it will find them again.
    const hash = here.get(itemKey.bot(bot.id))?.parts.get(PICTURE_PART) ?? EMPTY
    if (hash !== EMPTY) left.again.add(PICTURE_PART)
    return
  }
  const stored = await session.upload('/api/attachments', bytes, type)
  const name = stored.ok && readStored(stored.body)?.path.split(/[\\/]/).at(-1)
  const answer = name ? await session.call('PATCH', botRoute(bot), { avatarUrl: `/api/attachments/${name}` }) : stored
  if (!name || !answer.ok) refuse(left, PICTURE_PART, answer)
}

function refuse({ refused, again }: Left, part: string, answer: CloudAnswer) {
  refused.add(part)
  if (mayPass(answer)) again.add(part)
}

function note({ result }: Pass, { name }: SourceBot, { refused }: Left) {
  if (refused.has('model')) result.notes.push({ kind: 'model', bot: name })
  if ([...refused].some((part) => part !== 'model')) result.notes.push({ kind: 'settings', bot: name })
}

async function sendItsSkills(pass: Pass, { id }: SourceBot) {
  for (const { key, kind, bot, label } of pass.here.values()) {
    if (kind !== 'skill' || bot !== id || pass.planned.get(key)?.state !== 'only-here') continue
    try {
      await installSkill(pass, key)
      pass.done(key)
      pass.result.skills += 1
    } catch (error) {
      pass.result.failed.push(failureOf({ key, kind, label }, error, 'It could not be sent.'))
    }
  }
}

async function sendItsNotes(pass: Pass, { id, name }: SourceBot) {
  if (!(await succeeds(sendMemoryNotes(pass, id)))) pass.result.notes.push({ kind: 'memory', bot: name })
}

const botRoute = ({ id }: SourceBot) => `/api/bots/${id}`
