import * as v from 'valibot'
import { text, whole } from '../../ground/forms.ts'
import { TEAM_ROLES } from '../../ground/saved-places/cleaning.ts'

/** The forms of values that the hosted service sends in more than one place. */

export { text, whole }

export const quantity = (most: number) => v.pipe(v.number(), v.finite(), v.minValue(0), v.maxValue(most))
/** Milliseconds since 1970. */
export const moment = whole(1, Number.MAX_SAFE_INTEGER)
/** US cents before tax. */
export const price = whole(1, 10_000_000)
/** A plan's name, also of plans newer than this app. */
export const tier = v.pipe(v.string(), v.regex(/^[a-z][a-z0-9-]{0,23}$/))
/** The plans that this app knows by name, the smallest first. */
export const planTier = v.picklist(['starter', 'personal', 'pro', 'max'])
export const role = v.picklist(TEAM_ROLES)
export const cloudId = v.pipe(v.string(), v.regex(/^[A-Za-z0-9][\w-]{0,63}$/))
export const teamId = v.pipe(v.string(), v.regex(/^[A-Za-z0-9][\w.-]{0,127}$/))
/** True, or missing: nothing else means yes. */
export const onlyTrue = v.literal(true)

/** A Cloud's address: the bare https origin of a host with a dot, written exactly as browsers write it. */
export const cloudAddress = v.pipe(
  v.string(),
  v.maxLength(300),
  v.check((value) => {
    const url = URL.parse(value)
    return url?.protocol === 'https:' && url.origin === value && url.hostname.includes('.')
  }),
)

/** A list of which the first entries count, each by itself: one that is malformed leaves the others standing. */
export const listOf = <Entry extends v.GenericSchema>(entry: Entry, most: number) =>
  v.pipe(
    v.array(v.unknown()),
    v.transform((entries) =>
      entries.slice(0, most).flatMap((value): v.InferOutput<Entry>[] => {
        const read = v.safeParse(entry, value)
        return read.success ? [read.output] : []
      }),
    ),
  )

/** The first of those that share a key. */
export function firstOfEach<Entry>(entries: readonly Entry[], key: (entry: Entry) => unknown): Entry[] {
  const seen = new Set<unknown>()
  return entries.filter((entry) => !seen.has(key(entry)) && seen.add(key(entry)))
}
