import type { SharedFolder } from '../../job.ts'
import { PROTECTED, Refusal } from '../refusal.ts'
import { passesHomeSettings } from './home-settings.ts'
import { isProtected, makesProtected, type ProtectedPlaces } from './protected-places.ts'
import { entersGitFolder, isInside, RUN_FROM } from './version-control.ts'
import type { Way } from './walk.ts'

interface Change {
  readonly folder: Pick<SharedFolder, 'write'>
  /** To what is written or deleted. */
  readonly way: Way
  readonly places: ProtectedPlaces
  readonly home: string
}

const insideSentence = (folder: string, program: string | undefined) =>
  `Files inside ${folder} cannot be changed through a shared folder: ${program} runs commands from its configuration and hooks`

/** What no bot changes, in this order, however the change comes here. */
const REFUSED: readonly { readonly sentence: string; holds(change: Change): boolean }[] = [
  { sentence: 'This folder is read-only', holds: ({ folder }) => folder.write !== true },
  ...Object.entries(RUN_FROM).map(([folder, program]) => ({
    sentence: insideSentence(folder, program),
    holds: ({ way }: Change) => isInside(way, folder),
  })),
  { sentence: insideSentence('.git', RUN_FROM['.git']), holds: ({ way }) => entersGitFolder(way) },
  {
    sentence:
      "The home folder's hidden files, Library and AppData cannot be changed through a shared folder: shells, git and apps run what they hold",
    holds: ({ way, home }) => passesHomeSettings(way, home),
  },
  { sentence: PROTECTED, holds: ({ way, places }) => isProtected(way, places) || makesProtected(way, places) },
  {
    sentence: 'New names cannot hold control characters or marks that turn the writing direction',
    holds: ({ way }) => way.missing.some((name) => /[\p{Cc}\p{Cs}\p{Bidi_Control}]/u.test(name)),
  },
]

export function refuseChange(change: Change): void {
  const row = REFUSED.find(({ holds }) => holds(change))
  if (row) throw new Refusal(row.sentence)
}
