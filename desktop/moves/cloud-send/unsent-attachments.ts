import type { Profile } from '../../../platform/profiles.ts'
import { LETTERS } from '../../cloud/home-window/drafts-along.ts'

/** Pages note them down as JSON. */
const QUOTED_NAME = /"([A-Za-z0-9-]{1,80}\.[A-Za-z0-9]{1,10})"/g

/** What goes with letters that only the page at this address knows of. Something else can be called so: nobody has that. */
export async function unsentAttachments({ readStorage }: Pick<Profile, 'readStorage'>, origin: string) {
  const letters = Object.entries(await readStorage(origin)).filter(([key]) =>
    LETTERS.some((start) => key.startsWith(start)),
  )
  return letters.flatMap(([, text]) => [...text.matchAll(QUOTED_NAME)].map(([, name = '']) => name))
}
