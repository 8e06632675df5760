import type { Clock } from '../clock.ts'
import type { Named } from '../workspace/store.ts'
import type { Workspace } from '../workspace/workspace.ts'

/** An answer on its way. It is kept until it is given, so that a server that was killed meanwhile still gives it. */
interface Turn extends Named {
  readonly threadId: string
  readonly until: number
  readonly says: string
  /** The run of an automation that asked for it. */
  readonly run?: RunRef | undefined
}
export interface RunRef {
  readonly automation: string
  readonly id: string
}

/** Known from the question, so that one question has one answer. */
const answerTo = (id: string) => `${id}-answer`
/** Long enough to see that the bot is at it. */
const THINKS_MS = 400

/**
 * The bot that is built in. It says again what it is told; "wait 5" and "work 5" take it as many seconds, one in
 * silence, the other with a line about it. So a conversation needs no network and no key.
 */
export function createTurns({
  workspace: { store, chats },
  clock,
  ended,
}: {
  workspace: Workspace
  clock: Clock
  ended(run: RunRef): void
}) {
  const turns = store.records<Turn>('turn')
  const waits = new Map<string, () => void>()
  const isBusy = (threadId: string) => turns.all().some((turn) => turn.threadId === threadId)

  return {
    isBusy,
    /** Has the bot answer a row, once however often it is asked. */
    answer({ threadId, to, text, run }: { threadId: string; to: string; text: string; run?: RunRef }) {
      if (turns.get(to) || chats.row(threadId, answerTo(to))) return
      const [, what, seconds] = /^(wait|work) (\d+)/i.exec(text.trim()) ?? []
      const ms = seconds ? Number(seconds) * 1000 : THINKS_MS
      const says = seconds ? `Done. That took ${seconds} seconds.` : text
      const turn = turns.put({ id: to, threadId, until: clock.now() + ms, says, run })
      if (what?.toLowerCase() === 'work')
        chats.write(threadId, { id: `${to}-work`, kind: 'activity', role: 'bot', text: `Works for ${seconds} seconds` })
      chats.mark(threadId, { activity: 'working' })
      follow(turn)
    },
    /** Goes on with what was under way when the server ended. */
    begin: () => turns.all().forEach(follow),
    rest() {
      for (const callOff of waits.values()) callOff()
    },
  }

  function follow(turn: Turn) {
    waits.set(
      turn.id,
      clock.after(Math.max(0, turn.until - clock.now()), () => finish(turn)),
    )
  }

  function finish({ id, threadId, says, run }: Turn) {
    waits.delete(id)
    store.atOnce(() => {
      chats.write(threadId, { id: answerTo(id), kind: 'text', role: 'bot', text: says })
      turns.remove(id)
      if (run) ended(run)
    })
    chats.mark(threadId, { unread: true, activity: isBusy(threadId) ? 'working' : undefined })
  }
}
export type Turns = ReturnType<typeof createTurns>
