import * as v from 'valibot'

const told = v.object({
  type: v.literal('marlzelk:place-session'),
  place: v.string(),
  origin: v.optional(v.string(), ''),
  token: v.nullable(v.string()),
})

/** The sessions at the person's other places that the desktop hands over its private port. They live in memory only. */
export function createSessionsElsewhere() {
  const held = new Map<string, { readonly origin: string; readonly token: string }>()

  return {
    learn(message: unknown) {
      if (!v.is(told, message)) return
      const { place, origin, token } = v.parse(told, message)
      if (token) held.set(place, { origin, token })
      else held.delete(place)
    },
    at: (place: string) => held.get(place),
  }
}
export type SessionsElsewhere = ReturnType<typeof createSessionsElsewhere>
