import type { Session } from '../engine/session.ts'

/** Where scripts of one document run. */
export interface ScriptWorld {
  /** No other one ever has it, so that what is meant for a page that was left doesn't reach the next. */
  readonly id: string
  /** The engine's id of its frame. */
  readonly frame: string
  readonly name: string
}

const known = new WeakMap<Session, ReadonlyMap<number, ScriptWorld>>()

/**
 * Those there are now, by the numbers that the engine's events give them. Each process counts anew. The engine tells of
 * each once only, so this must begin with the session.
 */
export function scriptWorlds(session: Session): ReadonlyMap<number, ScriptWorld> {
  const there = known.get(session)
  if (there) return there
  const worlds = new Map<number, ScriptWorld>()
  known.set(session, worlds)
  session.on('Runtime.executionContextCreated', ({ context: { id, uniqueId, name, auxData } }) => {
    if (auxData?.frameId) worlds.set(id, { id: uniqueId, frame: auxData.frameId, name })
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => worlds.delete(executionContextId))
  session.on('Runtime.executionContextsCleared', () => worlds.clear())
  return worlds
}
