import type { On } from './events.ts'

export interface Emitter<Events> {
  readonly on: On<Events>
  emit<Name extends keyof Events>(event: Name, detail: Events[Name]): void
  has(event: keyof Events): boolean
}

/**
 * Listeners run in the order they came. One that throws doesn't keep the event from the others: its error surfaces
 * as an uncaught exception once they have all run.
 */
export function createEmitter<Events>(): Emitter<Events> {
  const listeners = new Map<keyof Events, Set<{ run(detail: never): void }>>()
  return {
    on(event, run) {
      const listener = { run }
      const ofEvent = listeners.get(event) ?? new Set()
      listeners.set(event, ofEvent.add(listener))
      return () => void ofEvent.delete(listener)
    },
    emit(event, detail) {
      for (const { run } of [...(listeners.get(event) ?? [])]) {
        try {
          run(detail as never)
        } catch (error) {
          setImmediate(() => {
            throw error
          })
        }
      }
    },
    has: (event) => (listeners.get(event)?.size ?? 0) > 0,
  }
}
