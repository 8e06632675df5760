import type { Pass } from './pass.ts'

/** Reads something at most once in a pass, however many rows need it. */
export function oncePerPass<Value>(read: (pass: Pass, id: string) => Promise<Value>) {
  const passes = new WeakMap<Pass, Map<string, Promise<Value>>>()
  return (pass: Pass, id = ''): Promise<Value> => {
    const known = passes.get(pass) ?? new Map<string, Promise<Value>>()
    passes.set(pass, known)
    const value = known.get(id) ?? read(pass, id)
    known.set(id, value)
    return value
  }
}
