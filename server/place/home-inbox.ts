import type { Clock } from '../clock.ts'
import type { Store } from '../workspace/store.ts'
import type { HomeLease } from './home-lease.ts'
import type { Turns } from './turns.ts'

/** Shorter than the computer waits for an answer. */
const HELD_MS = 30_000

/** One request as the page made it, and the answer that it waits for. */
interface Entry {
  readonly id: string
  readonly at: number
  readonly path: string
  readonly body: object
  readonly threadId: string
  readonly to: string
}

/** What the person writes here while a computer of theirs runs the bots: that computer's bots answer it. */
export function createHomeInbox({
  store,
  clock,
  turns,
  homeLease,
}: {
  readonly store: Store
  readonly clock: Clock
  readonly turns: Turns
  readonly homeLease: HomeLease
}) {
  const entries = store.records<Entry>('home-inbox')
  const listening = new Set<() => void>()
  const isHolders = (holder: string) => homeLease.isHeld() && homeLease.home()?.holder === holder
  const list = () => entries.all().map(({ id, at, path, body }) => ({ id, at, path, body }))

  return {
    isHolders,
    add(entry: Omit<Entry, 'id' | 'at'>) {
      if (!homeLease.isHeld()) return
      entries.put({ ...entry, id: `${entry.threadId} ${entry.to}`, at: clock.now() })
      for (const tell of listening) tell()
    },
    list,
    /** Answers once there is something, or nobody waits any more. */
    async wait(gone: AbortSignal) {
      if (list().length) return
      const { promise, resolve } = Promise.withResolvers<void>()
      listening.add(resolve)
      gone.addEventListener('abort', () => resolve())
      const callOff = clock.after(HELD_MS, resolve)
      await promise
      callOff()
      listening.delete(resolve)
    },
    /** The computer has it: no bot answers it here. */
    done(ids: readonly string[]) {
      for (const id of ids) if (entries.remove(id)) turns.forget(id)
    },
    /** The bots work here again, and answer what is left. */
    clear() {
      for (const { id } of entries.all()) entries.remove(id)
    },
  }
}
