import * as v from 'valibot'
import type { Store } from './store.ts'
import { settings as settingsForm } from './usable.ts'

export interface Task {
  readonly title: string
  readonly updatedAt: number
  readonly unread?: boolean
  readonly activity?: 'working' | 'waiting-on-you'
  readonly routineRunId?: string
  readonly archivedAt?: number
}

/** One conversation with a bot or in a room. Its rows lie apart, so that it stays small however long it grows. */
export interface Conversation {
  /** Its thread. */
  readonly id: string
  readonly bot?: string
  readonly room?: string
  readonly task: Task
  readonly settings?: Readonly<Record<string, unknown>>
  /** The newest row on the path that is shown. An edited message begins another path. */
  readonly leaf: string | null
  /** The newest one of those that came from another place: while it is shown, that place says what is. */
  readonly arrivedLeaf?: string
}

export interface Row {
  readonly id: string
  readonly kind: 'text' | 'activity'
  readonly role: 'user' | 'bot'
  readonly text: string
  readonly at: number
  /** The row before it on its path. */
  readonly parent: string | null
  readonly attachments?: readonly string[]
  /** It is known to be the owner's line, or an answer to one. */
  readonly owned?: true
}

/** Pages draw it at each start, and what another place calls a routine can take them minutes. */
const LONGEST_TITLE = 2_000

type NewRow = Omit<Row, 'id' | 'at' | 'parent'> & { readonly id?: string | undefined }

export function createChats({
  store,
  now,
  newId,
  changed,
}: {
  store: Store
  now(): number
  newId(): string
  changed(threadId: string, row?: Row): void
}) {
  const conversations = store.records<Conversation>('conversation')
  const removed = store.records<{ readonly id: string }>('removed-conversation')
  const rows = (threadId: string) => store.line<Row>(`chat:${threadId}`)
  /** The path that was asked for last: a move asks for it stretch by stretch, and a long one takes seconds to be followed. */
  let last: { readonly of: Conversation; readonly end: number; readonly ids: readonly string[] } | undefined

  const chats = {
    get: conversations.get,
    all: conversations.all,
    open({ threadId, title, ...owner }: { threadId: string; title: string; bot?: string; room?: string }) {
      const known = conversations.get(threadId)
      if (known) return known
      const leaf = rows(threadId).newest(1)[0]?.id ?? null
      return conversations.put({
        id: threadId,
        ...owner,
        task: { title: title.slice(0, LONGEST_TITLE), updatedAt: now() },
        leaf,
      })
    },
    /** Adds a row after the newest one. A row that is there already is only answered. */
    write: (threadId: string, row: NewRow) => add(threadId, row, conversations.get(threadId)?.leaf ?? null),
    /** Says something else in place of a row: the conversation goes on from there, and what followed is kept. */
    rewrite(threadId: string, instead: string, row: NewRow) {
      const old = rows(threadId).get(instead)
      return old && add(threadId, row, old.parent)
    },
    remove: (threadId: string) =>
      store.atOnce(() => {
        if (!conversations.remove(threadId)) return false
        rows(threadId).clear()
        removed.put({ id: threadId })
        changed(threadId)
        return true
      }),
    wasRemoved: (threadId: string) => removed.get(threadId) !== undefined,
    mark(threadId: string, task: Partial<Task>) {
      const known = conversations.get(threadId)
      if (!known) return
      conversations.change(threadId, { task: { ...known.task, ...task } })
      changed(threadId)
    },
    /** Gives a conversation the settings that it lacks. Answers whether there were any, and room for them. */
    settle(threadId: string, given: Readonly<Record<string, unknown>>): boolean {
      const { settings = {} } = conversations.get(threadId) ?? {}
      const all = { ...given, ...settings }
      const isNews = Object.keys(all).length > Object.keys(settings).length && v.is(settingsForm, all)
      return isNews && conversations.change(threadId, { settings: all }) !== undefined
    },
    change: conversations.change,
    rows,
    row: (threadId: string, id: string) => rows(threadId).get(id),
    /** The newest rows of the shown path, oldest first; those before a row when one is named. They end at so many letters. */
    shown(threadId: string, count: number, before?: string, letters = Number.POSITIVE_INFINITY): readonly Row[] {
      const all = rows(threadId)
      const found: Row[] = []
      // A path that another place made up may lead back to itself.
      const most = Math.min(count, all.end())
      let next = before === undefined ? conversations.get(threadId)?.leaf : all.get(before)?.parent
      let room = letters
      while (next && found.length < most && room > 0) {
        // A bad disk may have lost it, and what was said before is still there.
        const row = all.get(next) ?? all.before(found.at(-1)?.id ?? next)
        if (!row) break
        found.push(row)
        if (letters < Number.POSITIVE_INFINITY) room -= JSON.stringify(row).length
        next = row.parent
      }
      return found.reverse()
    },
    /** The ids of the whole path that is shown. */
    path(threadId: string): readonly string[] {
      const [of, end] = [conversations.get(threadId), rows(threadId).end()]
      if (!of) return []
      if (last?.of !== of || last.end !== end) last = { of, end, ids: pathTo(threadId, of.leaf) }
      return last.ids
    },
  }
  return chats

  /** As `shown`, without the rows themselves. */
  function pathTo(threadId: string, leaf: string | null): readonly string[] {
    const all = rows(threadId)
    const parents = all.each('parent')
    const ids: string[] = []
    let next = leaf
    while (next && ids.length < parents.size) {
      const id = parents.has(next) ? next : all.before(ids.at(-1) ?? next)?.id
      if (id === undefined) break
      ids.push(id)
      next = parents.get(id) ?? null
    }
    return ids.reverse()
  }

  function add(threadId: string, { id = newId(), ...row }: NewRow, parent: string | null): Row {
    const line = rows(threadId)
    const known = line.get(id)
    if (known) return known
    const added: Row = { id, ...row, at: now(), parent }
    store.atOnce(() => {
      line.add(added)
      const task = conversations.get(threadId)?.task
      if (task) conversations.change(threadId, { leaf: id, task: { ...task, updatedAt: added.at } })
    })
    changed(threadId, added)
    return added
  }
}
export type Chats = ReturnType<typeof createChats>
