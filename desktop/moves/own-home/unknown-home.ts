import { randomUUID } from 'node:crypto'
import type { JsonFile } from '../../ground/json-file.ts'
import { type EnvironmentEntry, isRemote } from '../../ground/saved-places/environments.ts'
import type { FreezeMarker } from '../../this-computer/workspaces/own-copy-files.ts'

/**
 * The person's bots can be here without the app's own files, as on a new computer to which only their folder was copied. If
 * they had moved to a server, nobody here knows it any more: it counts as one that was taken off the list, which gives this
 * computer back.
 */
export function noteUnknownHome({
  marker: { cloud: origin, place: name },
  journal,
  environments,
  stayHere,
}: {
  readonly marker: FreezeMarker
  readonly journal: JsonFile
  readonly environments: readonly EnvironmentEntry[]
  /** Saves the list of places, with this computer as the one on screen. */
  readonly stayHere: () => void
}): void {
  const isSaved = environments.filter(isRemote).some((place) => place.origin === origin)
  if (!origin || !name || isSaved || journal.read()) return
  // First: only what isn't on a saved list counts as taken off.
  stayHere()
  journal.write({ v: 1, phase: 'done', cloud: { origin, account: `own:${randomUUID()}`, name } })
}
