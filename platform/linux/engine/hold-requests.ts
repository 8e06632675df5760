import type { Protocol } from 'devtools-protocol'
import type { Session } from './session.ts'

type Pattern = Protocol.Fetch.RequestPattern

/** By the engine that was told. */
const held = new WeakMap<Session, readonly Pattern[]>()

/**
 * Has requests wait at the engine as a whole. Each of these wishes repeats those before it: the engine keeps only to the
 * last one, and would let go of what others hold there.
 */
export function holdRequests(root: Session, pattern: Pattern) {
  const patterns = [...(held.get(root) ?? []), pattern]
  held.set(root, patterns)
  root.send('Fetch.enable', { patterns })
}
