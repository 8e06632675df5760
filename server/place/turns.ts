import type { Clock } from '../clock.ts'
import { FULL_DISK_MS, type Named } from '../workspace/store.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { type Deed, doDeed, findDeed } from './deeds.ts'

/** An answer on its way. It is kept until it is given, so that a server that was killed meanwhile still gives it. */
interface Turn extends Named {
  readonly threadId: string
  /** The row that it answers. */
  readonly to: string
  readonly until: number
  readonly says: string
  readonly attachments?: readonly string[] | undefined
  /** It has something to do first, and says then what came of it. */
  readonly does?: string | undefined
  /** The run of an automation that asked for it. */
  readonly run?: RunRef | undefined
}
interface RunRef {
  readonly automation: string
  readonly id: string
}

/** What the bots may do: "answers" are for whoever writes to them, and nothing that they do by themselves. */
type Doing = 'nothing' | 'answers' | 'everything'

/** Known from the question, so that one question has one answer. */
const answerTo = (id: string) => `${id}-answer`
/** Long enough to see that the bot is at it. */
const THINKS_MS = 400
/** Slowly enough to read along, and never for long. */
const writingTime = (text: string) => Math.min(text.length * 15, 1500)
const STEP_MS = 50
/** The first half of a character that takes two, such as 🙂. */
const HALF = /[\uD800-\uDBFF]$/

/**
 * The bot that is built in. It says again what it is told; "wait 5" and "work 5" take it as many seconds, one in
 * silence, the other with a line about it. `deeds` are what else it can do here. So a conversation needs no network and no
 * key.
 */
export function createTurns({
  workspace: { store, chats, writing },
  clock,
  deeds,
  ended,
}: {
  workspace: Workspace
  clock: Clock
  deeds: readonly Deed[]
  ended(run: RunRef): void
}) {
  const turns = store.records<Turn>('turn')
  const waits = new Map<string, () => void>()
  let doing: Doing = 'nothing'
  const goesOn = ({ run }: Turn) => doing === 'everything' || (doing === 'answers' && !run)
  const underWay = () => turns.all().filter(goesOn)
  const owes = (threadId: string) => turns.all().some((turn) => turn.threadId === threadId)
  const isBusy = (threadId: string) => underWay().some((turn) => turn.threadId === threadId)

  return {
    isBusy,
    /** Whether an answer is still to come, also from a bot that rests. */
    owes,
    /** How many answers are on their way. */
    underWay: () => underWay().length,
    /** Whether a bot is at something that it does by itself. */
    isRunning: () => underWay().some(({ run }) => run),
    /** Has the bot answer a row, once however often it is asked. A place whose bots rest answers it later. */
    answer({ threadId, to, text, run }: { threadId: string; to: string; text: string; run?: RunRef }) {
      // Two conversations may have a row of the same id.
      const id = `${threadId} ${to}`
      if (turns.get(id) || chats.row(threadId, answerTo(to))) return
      const [, what, seconds] = /^(wait|work) (\d{1,6})\b/i.exec(text.trim()) ?? []
      const ms = seconds ? Number(seconds) * 1000 : THINKS_MS
      const says = seconds ? `Done. That took ${seconds} seconds.` : text
      const does = findDeed(deeds, text) && text
      const turn = turns.put({ id, threadId, to, until: clock.now() + ms + writingTime(says), says, does, run })
      if (what?.toLowerCase() === 'work')
        chats.write(threadId, { id: `${to}-work`, kind: 'activity', role: 'bot', text: `Works for ${seconds} seconds` })
      if (goesOn(turn)) start(turn)
    },
    /** Somebody else answers it. */
    forget: (id: string) => turns.remove(id),
    /** Goes on with what was under way when the server ended, as far as the bots may by now. */
    may(next: Doing) {
      const before = new Set(underWay().map(({ id }) => id))
      doing = next
      const now = new Map(underWay().map((turn) => [turn.id, turn]))
      for (const [id, callOff] of waits) if (!now.has(id)) callOff()
      for (const [id, turn] of now) if (!before.has(id)) start(turn)
    },
  }

  function start(turn: Turn) {
    // A full disk only keeps others from seeing it.
    store.fits(() => void chats.mark(turn.threadId, { activity: 'working' }))
    if (turn.does === undefined) follow(turn)
    else
      void act(turn, turn.does).catch((error) => {
        // Done after the end of this server, it can't be noted any more.
        if (doing !== 'nothing') throw error
      })
  }

  async function act(turn: Turn, text: string) {
    const { id, threadId } = turn
    const done = await doDeed(deeds, text, { bot: chats.get(threadId)?.bot ?? '', thread: threadId })
    if (!turns.get(id)) return
    const next = { ...turn, ...done, does: undefined, until: clock.now() + writingTime(done.says) }
    // Noted so that it isn't done again after an end of this server; on a full disk, it may be.
    store.fits(() => turns.put(next))
    if (goesOn(next)) follow(next)
  }

  /** Writes the answer bit by bit at the end of its time. */
  function follow(turn: Turn) {
    const { id, threadId, to, until, says } = turn
    // It may have been taken back together with its question.
    if (!turns.get(id)) return
    const left = until - clock.now()
    if (left <= 0) return finish(turn)
    const silent = left - writingTime(says)
    if (silent < 0) {
      const written = says.slice(0, (-silent / writingTime(says)) * says.length).replace(HALF, '')
      writing(threadId, written, answerTo(to))
    }
    later(turn, silent > 0 ? silent : Math.min(left, STEP_MS))
  }

  function finish(turn: Turn) {
    const { id, threadId, to, says, attachments, run } = turn
    const kept = store.fits(() => {
      chats.write(threadId, { id: answerTo(to), kind: 'text', role: 'bot', text: says, attachments })
      turns.remove(id)
      chats.mark(threadId, { unread: true, activity: isBusy(threadId) ? 'working' : undefined })
      if (run) ended(run)
    })
    if (kept) waits.delete(id)
    else later(turn, FULL_DISK_MS)
  }

  function later(turn: Turn, ms: number) {
    waits.set(
      turn.id,
      clock.after(ms, () => follow(turn)),
    )
  }
}
export type Turns = ReturnType<typeof createTurns>
