import type { Pass } from './pass.ts'

/** Reads something once in a pass, however many rows need it. What failed is read again. */
export function oncePerPass<Value>(read: (pass: Pass, id: string) => Promise<Value>) {
  const passes = new WeakMap<Pass, Map<string, Promise<Value>>>()
  return (pass: Pass, id = ''): Promise<Value> => {
    const known = passes.get(pass) ?? new Map<string, Promise<Value>>()
    passes.set(pass, known)
    const reading = known.get(id) ?? read(pass, id)
    known.set(id, reading)
    reading.catch(() => known.delete(id))
    return reading
  }
}
