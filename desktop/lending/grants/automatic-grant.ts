import type { SharedFolder } from '../job.ts'
import type { Declined, Grant } from './grant.ts'

const MOST_FOLDERS = 20

/** What a grant lends, without whom and until when. */
export type Lent = Pick<Grant, 'folders' | 'terminal' | 'computer' | 'internet' | 'chrome'>

/** What a Cloud of the person's own may use here without being asked about it. */
export function automaticGrant({
  kept = [],
  home,
  projects = [],
  screen,
  terminal,
  chrome,
}: {
  /** The folders that it was lent before. */
  readonly kept?: readonly SharedFolder[]
  /** Nothing where it can't be lent. */
  readonly home: SharedFolder | undefined
  /** In which bots worked that moved there. */
  readonly projects?: readonly SharedFolder[]
  readonly screen: boolean
  readonly terminal: boolean
  /** Everything that the person is signed in to lies behind it, so it is lent only once they did that themselves. */
  readonly chrome: boolean
}): Lent {
  const known = home && kept.find(({ path }) => path === home.path)
  const first = home ? [{ ...(known ?? home), write: true, home: true as const }] : []
  const folders = new Map<string, SharedFolder>()
  for (const folder of [...first, ...kept, ...projects]) {
    const before = folders.get(folder.path)
    folders.set(folder.path, before ? { ...before, write: before.write || folder.write } : folder)
  }
  return {
    folders: [...folders.values()].slice(0, MOST_FOLDERS),
    terminal,
    computer: screen,
    internet: true,
    chrome,
  }
}

/** Whether a place may use exactly this already. */
export function lendsAsWanted(record: Grant | Declined | undefined, wanted: Lent): boolean {
  if (!record?.enabled || !record.cloud) return false
  const keys = ({ folders }: Lent) => new Set(folders.map(({ path, write }) => JSON.stringify([path, write])))
  const [lent, wants] = [keys(record), keys(wanted)]
  return (
    (['terminal', 'computer', 'internet', 'chrome'] as const).every((what) => record[what] === wanted[what]) &&
    lent.size === wants.size &&
    wants.isSubsetOf(lent)
  )
}
