import type { Writable } from 'node:stream'
import type { Device } from './devices.ts'

export type Visits = ReturnType<typeof createVisits>

/** Which devices wait for an answer now, or listen. Whoever may not come any more is shown out at once. */
export function createVisits() {
  const open = new Map<string, Set<Writable>>()
  return {
    add({ id }: Device, answer: Writable) {
      const own = open.get(id) ?? new Set()
      open.set(id, own.add(answer))
      answer.once('close', () => {
        own.delete(answer)
        if (!own.size) open.delete(id)
      })
    },
    devices: () => [...open.keys()],
    end(id: string) {
      for (const answer of open.get(id) ?? []) answer.destroy()
    },
  }
}
