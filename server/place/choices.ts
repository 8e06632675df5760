import * as v from 'valibot'

/** Which bots a request is about: all of them, one that it names, or those of a choice that somebody made before. */
export function createChoices(newId: () => string) {
  /** Gone with this server, as whoever made them must expect. */
  const made = new Map<string, ReadonlySet<string>>()
  const known = v.pipe(
    v.string(),
    v.check((name) => made.has(name), 'nobody made this choice of bots'),
  )

  return {
    make(bots: readonly string[]): string {
      const name = newId()
      made.set(name, new Set(bots))
      return name
    },
    /** Nothing when it is about all. */
    of(query: URLSearchParams): ReadonlySet<string> | undefined {
      const [bot, scope] = [query.get('bot'), query.get('scope')]
      if (bot) return new Set([bot])
      return scope ? made.get(v.parse(known, scope)) : undefined
    },
  }
}
