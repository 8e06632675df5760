import type { Profile } from '../../../platform/profiles.ts'
import { LETTERS } from '../../cloud/home-window/drafts-along.ts'

/**
 * What goes with letters that only the page at this address knows of. Pages note it down as JSON: whatever else stands between
 * quotes there is no attachment's name, or one that nobody has.
 */
export async function unsentAttachments({ readStorage }: Pick<Profile, 'readStorage'>, origin: string) {
  const letters = Object.entries(await readStorage(origin)).filter(([key]) =>
    LETTERS.some((start) => key.startsWith(start)),
  )
  return letters.flatMap(([, text]) => text.split('"'))
}
