import { createHash } from 'node:crypto'
import * as v from 'valibot'
import type { Profile } from '../../../platform/profiles.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { cleaner, fittingEntries, fittingItems } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** What pages keep of letters begins so: of half-written ones, and of those that no server has got yet. */
export const LETTERS = ['kiv-draft', 'kiv-unsent:']
/** The longest that the window waits for them. */
const BRING_MS = 10_000
const HERE = 'here'

/**
 * Where the bots' home was when its page showed last, and the letters that it had in common with the page before, each with
 * a mark of its text. Older notes have `came` in its place: the names of those that the page before still has as they were.
 */
const noteForm = cleaner(
  v.object({ home: v.string(), common: fittingEntries(v.string()), came: v.optional(fittingItems(v.string())) }),
)
type Note = NonNullable<ReturnType<typeof noteForm>>
type Letters = Readonly<Record<string, string | undefined>>
const markOf = (text: string) => createHash('sha256').update(text).digest('base64url')
const marksOf = (letters: Letters, names: readonly string[]): Letters =>
  Object.fromEntries(names.flatMap((name) => (letters[name] === undefined ? [] : [[name, markOf(letters[name])]])))

/**
 * A page keeps unsent letters at its own address. When the bots move between this computer and a home of the person's, the
 * letters to them come along before the page there shows. One that was sent after all counts once, by its own id.
 */
export function createDraftsAlong({
  file,
  profile,
  here,
  clock,
  log,
}: {
  readonly file: JsonFile
  readonly profile: () => Pick<Profile, 'readStorage' | 'changeStorage'>
  /** This computer's own address. */
  readonly here: () => string
  readonly clock: Clock
  readonly log: Log
}) {
  let last: Note | undefined

  function read() {
    try {
      return noteForm(file.read())
    } catch {
      return undefined // They never moved.
    }
  }

  /** Answers what both pages have in common then. */
  async function bring(from: string, to: string, { common: known, came = [] }: Omit<Note, 'home'>): Promise<Letters> {
    const origin = (home: string) => (home === HERE ? here() : home)
    const [before, now] = [await profile().readStorage(origin(from)), await profile().readStorage(origin(to))]
    const common: Letters = { ...known, ...marksOf(now, came) }
    // One that was cleared doesn't tell that a letter was sent.
    const knows = (page: Letters) => Object.keys(page).length > 0
    const isLetter = (name: string) => LETTERS.some((start) => name.startsWith(start))

    function latest(name: string) {
      const [there, here, mark] = [before[name], now[name], common[name]]
      if (mark === undefined) return here ?? there
      const isOld = (text: string | undefined) => text !== undefined && markOf(text) === mark
      // This computer's page shows the bots of My Cloud, too: the person can have written on there.
      if (isOld(there)) return knows(now) ? here : there
      return there !== undefined || (knows(before) && isOld(here)) ? there : here
    }
    const names = [...new Set([...Object.keys(before).filter(isLetter), ...Object.keys(common)])]
    const letters = names.map((name) => [name, latest(name)] as const)
    await profile().changeStorage(origin(to), Object.fromEntries(letters))
    // The page before would bring back what it still has of them, later on.
    const old = letters.filter(([name, text]) => common[name] !== undefined && text !== before[name])
    if (old.length > 0)
      await profile().changeStorage(origin(from), Object.fromEntries(old.map(([name]) => [name, undefined])))
    return marksOf(
      before,
      letters.flatMap(([name, text]) => (text === before[name] ? [name] : [])),
    )
  }

  async function follow(home: string) {
    const { home: before, ...known } = last ?? { home: HERE, common: {} }
    // What lies at one Cloud can be another person's than the next one.
    const isOwn = before === HERE || home === HERE
    last = { home, common: isOwn ? await bring(before, home, known) : {} }
    file.write(last)
  }

  return {
    /** The page of the bots' home is about to show: at this address, or this computer's own. */
    async follow(home = HERE) {
      last ??= read()
      if ((last?.home ?? HERE) === home) return
      const failed = (error: unknown) => log(`unsent letters stay where the bots were: ${reasonOf(error)}`)
      await Promise.race([follow(home).catch(failed), wait(clock, BRING_MS)])
    },
  }
}
