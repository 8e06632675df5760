type Works = Record<string, () => unknown>

/** Work that waits on nothing, begun early and handed over when its turn comes. */
export function createBootHeadStart<Work extends Works>(work: Work) {
  const begun = new Map<keyof Work, Promise<unknown>>()
  const run = (name: keyof Work) => new Promise((done) => done(work[name]?.()))

  return {
    start() {
      for (const name of Object.keys(work)) {
        if (begun.has(name)) continue
        const result = run(name)
        result.catch(() => {}) // Its taker hears of it.
        begun.set(name, result)
      }
    },
    /** The early result, for its first taker alone; later takers have the work done anew. */
    take<Name extends keyof Work>(name: Name): Promise<Awaited<ReturnType<Work[Name]>>> {
      const early = begun.get(name)
      begun.delete(name)
      return (early ?? run(name)) as Promise<Awaited<ReturnType<Work[Name]>>>
    },
  }
}
