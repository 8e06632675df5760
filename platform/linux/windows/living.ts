/** The same operations, which throw once their owner is gone. `alive` and `on` go on answering. */
export function living<Operations extends { alive(): boolean }>(owner: string, operations: Operations): Operations {
  const guarded = Object.entries(operations).map(([name, run]) => {
    if (typeof run !== 'function' || name === 'alive' || name === 'on') return [name, run]
    const guard = (...values: unknown[]) => {
      if (!operations.alive()) throw new Error(`The ${owner} is gone.`)
      return (run as (...values: unknown[]) => unknown)(...values)
    }
    return [name, guard]
  })
  return Object.fromEntries(guarded)
}
