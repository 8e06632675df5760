import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { sectionName } from './bot-rows.ts'

/** The most entries that a page's word is read for, and that are kept for one account. */
const MAX_LAID = 2_000
/** Stands for the department that a bot's own place gives it. No department can be called so. */
const LANDING = '\0landing'

const botKey = v.pipe(v.string(), v.regex(/^(?:computer|cloud|s[0-9a-f]{8}):[\w-]{1,128}$/))

const arrangedBot = v.pipe(
  v.object({
    /** Its place's key, a colon and its id there. */
    key: botKey,
    /** The department that it is drawn in; empty for none. */
    section: v.union([v.literal(''), v.literal(LANDING), sectionName]),
    /** The bot right above it; none at the top. */
    after: v.nullable(botKey),
  }),
  v.check(({ key, after }) => key !== after),
)
/** Where the person put one bot in the one list. */
export type ArrangedBot = Readonly<v.InferOutput<typeof arrangedBot>>

const readEntry = cleaner(arrangedBot)

/** Reads an arrangement strictly. Of several entries for one bot the last counts, where it stands. */
export function parseArrangement(entries: unknown): readonly ArrangedBot[] {
  if (!Array.isArray(entries)) return []
  const read = entries.slice(0, MAX_LAID).flatMap((entry) => readEntry(entry) ?? [])
  return lastOfEach(read)
}

/** The arrangement with these bots moved; the very same one when they already stand so. */
export function withMoved(stored: readonly ArrangedBot[], moved: readonly ArrangedBot[]): readonly ArrangedBot[] {
  const known = new Map(stored.map((entry) => [entry.key, entry]))
  const stands = ({ key, section, after }: ArrangedBot) => {
    const old = known.get(key)
    return old?.section === section && old.after === after
  }
  return moved.every(stands) ? stored : lastOfEach([...stored, ...moved]).slice(-MAX_LAID)
}

function lastOfEach(entries: readonly ArrangedBot[]): readonly ArrangedBot[] {
  const last = new Map(entries.map((entry) => [entry.key, entry]))
  return entries.filter((entry) => last.get(entry.key) === entry)
}
