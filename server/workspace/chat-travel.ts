import { createPauses } from '../../desktop/ground/pauses.ts'
import type { Chats, Conversation, Row, Task } from './chats.ts'
import { rightsIn } from './rights.ts'
import type { Records, Store } from './store.ts'

/** Rows go in pages of about this size. */
const PAGE_BYTES = 512 * 1024
const ROWS_AT_ONCE = 200
const IDS_AT_ONCE = 5_000

export interface Room {
  readonly id: string
  readonly name: string
  readonly members: readonly string[]
  /** Its conversation. */
  readonly threadId: string
  readonly [field: string]: unknown
}

/** Some of a conversation, on its way to another place. */
interface Travelling {
  readonly threadId: string
  readonly bot?: string | undefined
  readonly room?: string | undefined
  readonly roomInfo?: Partial<Room> | undefined
  readonly task: Task | null
  readonly rows: readonly Row[]
  readonly leaf: string | null
  /** Some of it came before. */
  readonly sent: boolean
}

/** Whole conversations, as they leave one place and arrive at another, row by row in the order in which they are kept. */
export function createChatTravel({
  store,
  chats,
  rooms,
  changed,
  hasBot,
  isComing,
}: {
  store: Store
  chats: Chats
  rooms: Records<Room>
  changed(threadId: string): void
  hasBot(id: string): boolean
  /** What is here of a bot is the older copy, and follows the other place. */
  isComing(id?: string): boolean
}) {
  return {
    /** Each conversation with its newest row. */
    heads: () =>
      chats.all().flatMap(({ id: threadId, bot, room, settings }) => {
        const last = chats.rows(threadId).end()
        const [newest] = chats.rows(threadId).newest(1)
        return newest ? [{ threadId, bot, room, settings, last, lastId: newest.id }] : []
      }),
    emptyRooms: () =>
      rooms
        .all()
        .filter(({ threadId }) => !chats.rows(threadId).end())
        .map(({ id, threadId, members }) => ({ room: id, threadId, members })),

    /** The rows after one that is known there. If that row isn't where it was, all of them go again. */
    page(threadId: string, after: number, id: string) {
      const line = chats.rows(threadId)
      const restarted = after > 0 && line.after(after - 1, 1)[0]?.[1].id !== id
      const start = restarted ? 0 : after
      const rows: Row[] = []
      let last = start
      let bytes = 0
      for (const [place, row] of line.after(start, ROWS_AT_ONCE)) {
        bytes += JSON.stringify(row).length
        if (rows.length && bytes > PAGE_BYTES) break
        rows.push(row)
        last = place
      }
      const { task = null, leaf = null, room } = chats.get(threadId) ?? {}
      return {
        rows,
        task,
        leaf,
        last,
        lastId: rows.at(-1)?.id ?? (restarted ? '' : id),
        more: last < line.end(),
        ...(restarted && { restarted }),
        attachments: [...new Set(rows.flatMap(({ attachments = [] }) => attachments))],
        ...(room && { roomInfo: rooms.get(room) }),
      }
    },

    /** Each once. Years of messages are looked through for them, and others are answered meanwhile. */
    async attachmentsOf(threads: readonly string[]): Promise<readonly string[]> {
      const names = new Set<string>()
      const pause = createPauses()
      for (const threadId of threads) {
        for (const { attachments = [] } of chats.rows(threadId).having('attachments'))
          for (const name of attachments) names.add(name)
        await pause()
      }
      return [...names]
    },

    /** All row ids of a conversation, and the path that is shown, stretch after stretch. */
    ids(threadId: string, from: number) {
      const [line, path] = [chats.rows(threadId), chats.path(threadId)]
      const until = from + IDS_AT_ONCE
      return {
        ids: line.after(from, IDS_AT_ONCE).map(([, { id }]) => id),
        path: path.slice(from, until),
        leaf: path.at(-1) ?? null,
        more: Math.max(line.end(), path.length) > until,
      }
    },

    /** Takes what isn't here yet. Known rows stay as they are, so that the same request twice changes nothing. */
    take(arriving: readonly Travelling[]) {
      const answer = { accepted: [] as string[], removed: [] as string[], conversations: 0, messages: 0 }
      for (const one of arriving) {
        const { threadId, bot, room } = one
        const known = chats.get(threadId)
        if (chats.wasRemoved(threadId)) answer.removed.push(threadId)
        else if (known ? known.bot === bot && known.room === room : room || (bot && hasBot(bot))) {
          const added = store.atOnce(() => add(one))
          answer.messages += added
          if (added) changed(threadId)
          if (!known) answer.conversations += 1
          answer.accepted.push(threadId)
        }
      }
      return answer
    },

    /** Makes these rows the owner's. */
    own(threadId: string, ids: readonly string[]) {
      const line = chats.rows(threadId)
      for (const id of ids) {
        const row = line.get(id)
        if (row && !row.owned) line.replace({ ...row, owned: true })
      }
    },
  }

  function add({ threadId, bot, room, roomInfo, task, rows, leaf }: Travelling): number {
    if (room && !rooms.get(room) && roomInfo) rooms.put({ name: '', members: [], threadId, ...roomInfo, id: room })
    const known: Conversation = chats.open({
      threadId,
      title: task?.title ?? '',
      ...(bot && { bot }),
      ...(room && { room }),
    })
    const line = chats.rows(threadId)
    const before = line.end()
    for (const row of rows) line.add({ ...row, owned: true })
    const shown = leaf !== null && line.get(leaf) ? leaf : rows.at(-1)?.id
    // Whoever goes on with a conversation here sees what they wrote, and what answers it.
    const parents = new Map(rows.map(({ id, parent }) => [id, parent]))
    let first: string | null | undefined = shown
    while (first && first !== known.leaf) {
      const next = parents.get(first)
      // Once each: somebody may have made up a path that leads back to itself.
      parents.delete(first)
      first = next
    }
    const follows = isComing(bot) || known.leaf === null || known.leaf === known.arrivedLeaf || first === known.leaf
    if (follows)
      chats.change(threadId, {
        ...(task && { task: { ...rightsIn(known.task), ...task } }),
        ...(shown && { leaf: shown, arrivedLeaf: shown }),
      })
    return line.end() - before
  }
}
