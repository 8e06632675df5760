import type { On } from './events.ts'

export interface Emitter<Events> {
  readonly on: On<Events>
  emit<Name extends keyof Events>(event: Name, detail: Events[Name]): void
  has(event: keyof Events): boolean
  /** Runs once, as soon as the event has a listener: for what only costs something when it is wanted. */
  whenHeard(event: keyof Events, run: () => void): void
}

/**
 * Listeners run in the order they came. One that throws doesn't keep the event from the others: its error surfaces
 * as an uncaught exception once they have all run.
 */
export function createEmitter<Events>(): Emitter<Events> {
  const listeners = new Map<keyof Events, Set<{ run(detail: never): void }>>()
  const awaited = new Map<keyof Events, (() => void)[]>()
  const has = (event: keyof Events) => (listeners.get(event)?.size ?? 0) > 0
  return {
    on(event, run) {
      const listener = { run }
      const ofEvent = listeners.get(event) ?? new Set()
      listeners.set(event, ofEvent.add(listener))
      const first = awaited.get(event) ?? []
      awaited.delete(event)
      for (const begin of first) begin()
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
    has,
    whenHeard(event, run) {
      if (has(event)) run()
      else awaited.set(event, [...(awaited.get(event) ?? []), run])
    },
  }
}

/** Whether no listener refused what an event asked. */
export function agreed(ask: (refuse: () => void) => void): boolean {
  let refused = false
  ask(() => {
    refused = true
  })
  return !refused
}
