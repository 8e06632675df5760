import * as v from 'valibot'
import type { Profile } from '../../../platform/profiles.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** What pages keep of letters begins so: of half-written ones, and of those that no server has got yet. */
export const LETTERS = ['kiv-draft', 'kiv-unsent:']
/** The longest that the window waits for them. */
const BRING_MS = 10_000
const HERE = 'here'

/** Where the bots' home was when its page showed last, and the letters that came along to it: the page before has copies. */
const noteForm = cleaner(v.object({ home: v.string(), came: fittingItems(v.string()) }))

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
  let last: ReturnType<typeof noteForm>

  function read() {
    try {
      return noteForm(file.read())
    } catch {
      return undefined // They never moved.
    }
  }

  async function bring(from: string, to: string, copies: readonly string[]): Promise<string[]> {
    const origin = (home: string) => (home === HERE ? here() : home)
    const [before, now] = [await profile().readStorage(origin(from)), await profile().readStorage(origin(to))]
    const letters = Object.entries(before).filter(
      ([name]) => LETTERS.some((start) => name.startsWith(start)) && (now[name] === undefined || copies.includes(name)),
    )
    // What was sent from there is no letter here any more. A page that was cleared knows nothing of that.
    const sent = Object.keys(before).length ? copies.filter((name) => before[name] === undefined) : []
    await profile().changeStorage(origin(to), {
      ...Object.fromEntries(sent.map((name) => [name, undefined])),
      ...Object.fromEntries(letters),
    })
    return letters.map(([name]) => name)
  }

  async function follow(home: string) {
    const { home: before, came } = last ?? { home: HERE, came: [] }
    // What lies at one Cloud can be another person's than the next one.
    const isOwn = before === HERE || home === HERE
    last = { home, came: isOwn ? await bring(before, home, came) : [] }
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
