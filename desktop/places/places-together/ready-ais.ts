import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'

export const AIS_ROUTE = '/api/instances'
const MOST = 20

/** One that a new bot could use at once. */
export interface ReadyAi {
  readonly name: string
  readonly kind: string
}

const words = (max: number) =>
  v.fallback(
    v.pipe(
      v.string(),
      v.trim(),
      v.transform((text) => text.slice(0, max)),
    ),
    '',
  )
const instance = v.object({
  displayName: words(60),
  driverKind: words(40),
  access: lenient(v.string()),
  snapshot: v.object({
    state: v.literal('available'),
    authenticated: v.optional(v.unknown()),
    freeFallback: v.optional(v.unknown()),
  }),
})
const readInstance = cleaner(instance)
const readAnswer = cleaner(v.object({ instances: v.array(v.unknown()) }))

/** Installed and signed in. What only offers free models without a sign-in is not ready. */
export function readyAis(sent: unknown): readonly ReadyAi[] {
  const found = new Map<string, ReadyAi>()
  for (const one of readAnswer(sent)?.instances ?? []) {
    const read = readInstance(one)
    if (!read || !isSignedIn(read)) continue
    const { displayName: name, driverKind: kind } = read
    if (name && !found.has(name)) found.set(name, { name, kind })
  }
  return [...found.values()].slice(0, MOST)
}

function isSignedIn({ driverKind, access, snapshot }: v.InferOutput<typeof instance>): boolean {
  const { authenticated, freeFallback } = snapshot
  if (freeFallback === true) return false
  return driverKind === 'clineAgent' ? authenticated === true : access === 'custom' || authenticated !== false
}
