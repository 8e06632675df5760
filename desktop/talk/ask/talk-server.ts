import * as v from 'valibot'
import type { DesktopPrefs } from '../../app/preferences/desktop-prefs.ts'
import { fittingItems } from '../../ground/forms.ts'
import { readJson, type Sending } from '../../ground/requests.ts'
import { readFrames } from './event-frames.ts'
import { createReplyTracker, type TalkUpdate } from './reply-tracker.ts'

const QUICK_ASKS_TITLE = 'Quick asks'
/** A list of bots can name years of conversations. */
const LIST_MAX_BYTES = 64 * 2 ** 20
/** A bot may think for as long without a word. Whoever asked gives up before. */
const SILENCE_MS = 180_000

const botForm = v.object({
  id: v.string(),
  defaultBot: v.optional(v.unknown()),
  chiefOfStaff: v.optional(v.unknown()),
  hidden: v.optional(v.unknown()),
  tasks: fittingItems(v.object({ threadId: v.string() })),
})
type TalkBot = v.InferOutput<typeof botForm>
const botsForm = v.object({ bots: v.array(botForm) })
const madeForm = v.object({ task: v.object({ threadId: v.string() }) })
const refusalForm = v.object({ code: v.literal('moved') })

/** A conversation with the person's own bot. */
export interface TalkChat {
  readonly botId: string
  readonly threadId: string
}

/** Why nothing came of an ask. "lost": it went out, and may still be answered in its chat. */
export type TalkTrouble = 'server-down' | 'starting' | 'no-zelk' | 'refused' | 'moved' | 'lost'
export class TalkServerError extends Error {
  override name = 'TalkServerError'
  readonly code: TalkTrouble

  constructor(code: TalkTrouble) {
    super(code)
    this.code = code
  }
}

export type TalkOutcome = 'done' | 'needs-you' | 'failed'

export type TalkServer = ReturnType<typeof createTalkServer>

/** Brings what the person says to their own bot on this computer, and what it answers. */
export function createTalkServer({
  request,
  preferences,
  serverKey,
  starting,
}: {
  /** Asks this computer's own server. Fails when that can't be reached. */
  request: (route: string, init: Partial<Sending>) => Promise<Response>
  preferences: Pick<DesktopPrefs, 'quickAsksChat' | 'setQuickAsksChat'>
  /** Names the server to which the saved chat belongs. */
  serverKey: () => string
  /** Whether the server is on its way up. */
  starting: () => boolean
}) {
  let preparing: Promise<TalkChat> | undefined
  const away = () => new TalkServerError(starting() ? 'starting' : 'server-down')
  const reach = (route: string, init: Partial<Sending>) =>
    request(route, init).catch(() => {
      throw away()
    })

  return {
    /** The chat for quick asks, which is made the first time. */
    prepare(): Promise<TalkChat> {
      preparing ??= prepare().finally(() => {
        preparing = undefined
      })
      return preparing
    },
    ask,
  }

  async function prepare(): Promise<TalkChat> {
    const answer = await reach('/api/bots?messages=0', {})
    const listed = v.safeParse(botsForm, await bodyOf(answer))
    if (!answer.ok || !listed.success) throw away()
    const bot = findZelk(listed.output.bots)
    if (!bot) throw new TalkServerError('no-zelk')
    const server = serverKey()
    const saved = preferences.quickAsksChat(server)
    if (saved?.botId === bot.id && bot.tasks.some(({ threadId }) => threadId === saved.threadId)) return saved

    const made = await taken(
      await reach(`/api/bots/${encodeURIComponent(bot.id)}/tasks`, {
        method: 'POST',
        json: { title: QUICK_ASKS_TITLE, select: false },
      }),
    )
    const read = v.safeParse(madeForm, await bodyOf(made))
    if (!read.success) throw new TalkServerError('refused')
    const chat = { botId: bot.id, threadId: read.output.task.threadId }
    preferences.setQuickAsksChat(server, chat)
    return chat
  }

  /** Sends the words once, and tells how it goes on until the bot's turn is over. */
  async function ask({
    chat,
    text,
    sendId,
    signal,
    onUpdate,
  }: {
    chat: TalkChat
    text: string
    sendId: string
    signal: AbortSignal
    onUpdate: (update: TalkUpdate) => void
  }): Promise<TalkOutcome> {
    signal.throwIfAborted()
    const { threadId } = chat
    const over = new AbortController()
    const reading = AbortSignal.any([signal, over.signal])
    const failed = Promise.withResolvers<never>()
    signal.addEventListener('abort', () => failed.reject(signal.reason), { signal: over.signal })
    try {
      return await Promise.race([follow(), failed.promise])
    } finally {
      over.abort()
    }

    async function follow(): Promise<TalkOutcome> {
      const track = createReplyTracker({ threadId, sendId })
      const events = await reach('/api/events?screens=off', { signal: reading, silenceMs: SILENCE_MS })
      let sending: Promise<void> | undefined
      // Only from its first word on does the stream tell everything.
      for await (const frame of events.ok && events.body ? readFrames(events.body, reading) : []) {
        if (!sending) {
          if (frame.kind !== 'hello') continue
          sending = send()
          sending.catch(failed.reject)
          continue
        }
        const update = track(frame)
        if (reading.aborted) break
        if (!update) continue
        onUpdate(update)
        if (update.kind === 'needs-you') return 'needs-you'
        if (update.kind === 'done') return update.ok || update.text ? 'done' : 'failed'
      }
      if (!sending) throw away()
      // Words that never arrived aren't answered in the chat either.
      await sending
      throw new TalkServerError('lost')
    }

    async function send() {
      const route = `/api/bots/${encodeURIComponent(chat.botId)}/messages`
      const answer = await taken(await reach(route, { method: 'POST', json: { text, threadId, sendId } }))
      await answer.body?.cancel()
    }
  }
}

/** This computer's default bot, and not that of a team's member; else whoever is in charge. */
export const findZelk = (bots: readonly TalkBot[]): TalkBot | undefined =>
  bots.find(({ defaultBot }) => defaultBot && !String(Object(defaultBot).person ?? '').trim()) ??
  bots.find(({ chiefOfStaff, hidden }) => chiefOfStaff && !hidden)

async function taken(answer: Response): Promise<Response> {
  if (answer.ok) return answer
  const refusal = await bodyOf(answer)
  const isMoved = answer.status === 409 && v.is(refusalForm, refusal)
  throw new TalkServerError(isMoved ? 'moved' : 'refused')
}

async function bodyOf(answer: Response): Promise<unknown> {
  const read = await readJson(answer, LIST_MAX_BYTES).catch(() => undefined)
  return typeof read === 'object' ? read.json : undefined
}
