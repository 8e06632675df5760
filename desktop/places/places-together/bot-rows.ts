import * as v from 'valibot'
import { anyList, cleaner, fittingItems, lenient, withoutMissing } from '../../ground/forms.ts'
import type { BotsOfPlace, PlaceBotRow, PlaceKey } from './listed-bots.ts'

const MAX_BOTS = 500
const MAX_SECTIONS = 200
/** Bots and conversations that are read of one answer, the archived too. Who sends more is out to keep the app busy. */
const MAX_READ = 100_000
/** A turn's steps among them. */
const MAX_MESSAGES = 50
const LINE_MAX = 80
const PREVIEW_MAX = 300
/** What asks a place for its bots, each with the newest few messages: more than one, as a turn's steps follow its words. */
export const BOTS_ROUTE = '/api/bots?messages=3'

/** A department's name. */
export const sectionName = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(1),
  v.maxLength(60),
  v.check((name) => ![...name].some((sign) => sign < ' ' || sign === '\x7f')),
)

/** Of a bot, and of a conversation. */
export const botId = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const text = v.pipe(v.string(), v.trim(), v.minLength(1))
const line = v.pipe(
  text,
  v.transform((words) => startOf(words, LINE_MAX)),
)
/** One part of how a bot looks, in words that are safe to draw with. */
export const botLook = lenient(v.pipe(v.string(), v.regex(/^[\w#(),.% -]{1,64}$/)))
const exactlyTrue = lenient(v.literal(true))
/** Whatever it holds, it matters only that it is there. */
const mark = v.optional(v.unknown())

const listOrNone = v.fallback(anyList, [])

const conversation = v.object({
  threadId: lenient(v.string()),
  title: lenient(line),
  activity: lenient(v.string()),
  busy: mark,
  unread: exactlyTrue,
  updatedAt: lenient(v.pipe(v.number(), v.finite(), v.gtValue(0))),
  routineRunId: mark,
  archivedAt: mark,
})
type Conversation = v.InferOutput<typeof conversation>

const bot = v.object({
  id: botId,
  threadId: botId,
  name: line,
  title: lenient(line),
  section: lenient(sectionName),
  color: botLook,
  mascotBody: botLook,
  mascotFaceColor: botLook,
  mascotBodyColor: botLook,
  mascotMaterial: botLook,
  chiefOfStaff: exactlyTrue,
  hidden: mark,
  sidebarHidden: mark,
  movedTo: mark,
  activity: lenient(v.string()),
  busy: mark,
  unread: exactlyTrue,
  tasks: fittingItems(conversation),
  messages: listOrNone,
})
type Bot = v.InferOutput<typeof bot>
const readBot = cleaner(bot)
const countTasks = cleaner(v.object({ tasks: anyList }))

const answer = v.object({
  bots: listOrNone,
  sections: listOrNone,
  together: lenient(v.object({ newBot: mark })),
})
const readAnswer = cleaner(answer)
const readSections = v.parser(fittingItems(sectionName))

/** Reads what a place says of its bots, in its own order. Of everything else that it sends, nothing is kept. */
export function botsOfPlace(sent: unknown, home: PlaceKey): BotsOfPlace {
  const { bots = [], sections = [], together } = readAnswer(sent) ?? {}
  const rows: PlaceBotRow[] = []
  let read = 0
  for (const one of bots) {
    read += 1 + (countTasks(one)?.tasks.length ?? 0)
    if (read > MAX_READ || rows.length === MAX_BOTS) break
    const bot = readBot(one)
    if (bot && !bot.hidden && !bot.sidebarHidden && !bot.movedTo) rows.push(rowOf(home, bot))
  }
  return {
    bots: rows,
    sections: [...new Set(readSections(sections.slice(0, MAX_READ)))].slice(0, MAX_SECTIONS),
    newBot: together?.newBot === true,
  }
}

function rowOf(home: PlaceKey, bot: Bot): PlaceBotRow {
  const { id, threadId, name, title, section, tasks } = bot
  return withoutMissing({
    home,
    id,
    threadId,
    name,
    title,
    chat: tasks.find((task) => task.threadId === threadId)?.title,
    section,
    color: bot.color,
    mascotBody: bot.mascotBody,
    mascotFaceColor: bot.mascotFaceColor,
    mascotBodyColor: bot.mascotBodyColor,
    mascotMaterial: bot.mascotMaterial,
    chief: bot.chiefOfStaff,
    preview: previewOf(bot.messages),
    ...stateOf(bot),
  })
}

/** An archived conversation is one that has the mark at all, whatever the mark says. */
const isCurrent = (task: Conversation) => !task.routineRunId && !('archivedAt' in task)

function stateOf(bot: Bot) {
  const tasks = bot.tasks.filter(isCurrent)
  const all = [bot, ...tasks]
  const waiting = all.some(({ activity }) => activity === 'waiting-on-you')
  const working =
    !waiting && (all.some(({ busy }) => busy === true) || tasks.some(({ activity }) => activity === 'working'))
  const unread = tasks.length > 0 ? tasks.some((task) => task.unread) : bot.unread
  const lastAt = Math.max(0, ...tasks.map(({ updatedAt = 0 }) => updatedAt))
  return {
    waiting: waiting || undefined,
    working: working || undefined,
    unread: unread || undefined,
    lastAt: lastAt || undefined,
  }
}

/** Follows what was said: a turn's summary, a shortened history and the steps of a turn. */
const AFTER_WORDS = ['digest', 'compaction', 'activity']
/** How a line begins that another bot wrote in the person's place. */
const FROM_A_BOT = /^\[(?:From @|Message from @|Delegated by @|Thread opened by @)/

const kindOf = cleaner(v.object({ kind: v.picklist(AFTER_WORDS) }))
const readWords = cleaner(
  v.object({
    kind: v.literal('text'),
    role: v.picklist(['bot', 'user']),
    text,
    attachments: mark,
    setupSuggestion: mark,
    helperIntro: mark,
    peerAsk: mark,
    relay: mark,
    comm: mark,
    threadRef: mark,
    roomRequest: mark,
  }),
)

/** The start of the newest message, while that is plain words. One before it never stands in for it. */
function previewOf(messages: readonly unknown[]): string | undefined {
  const {
    kind: _,
    role,
    text,
    attachments,
    ...marks
  } = readWords(messages.slice(-MAX_MESSAGES).findLast((one) => !kindOf(one))) ?? {}
  const isAttached = Array.isArray(attachments) ? attachments.length > 0 : attachments
  if (!text || isAttached || Object.values(marks).some(Boolean)) return undefined
  return role === 'user' && FROM_A_BOT.test(text) ? undefined : startOf(text, PREVIEW_MAX)
}

/** Never half of a sign that takes two. */
const startOf = (words: string, max: number) => words.slice(0, max).replace(/[\uD800-\uDBFF]$/, '')
