import * as v from 'valibot'
import { withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { KeptCloud, Moved } from './home.ts'

const text = v.fallback(v.optional(v.pipe(v.string(), v.nonEmpty())), undefined)
/** What a move of this computer's bots keeps of itself: they are away from its switch on, until they come back. */
const STILL_HERE = ['copy', 'wait', 'freeze', 'final', 'check']
const journalForm = v.object({
  v: v.literal(1),
  phase: v.picklist(['switch', 'done', 'keeping']),
  cloud: v.object({ origin: v.string(), account: text, id: text }),
})

/** Where this computer's bots moved; nothing while they are here. */
export function createMovedBots({
  journal,
  toServer: serverJournal,
  marker,
}: {
  journal: Pick<JsonFile, 'read'>
  /** The same for a server of the person's own. */
  toServer: Pick<JsonFile, 'read'>
  /** What the data folder says of a copy that was left behind. */
  marker: () => { readonly frozen: boolean; readonly cloud?: string | undefined; readonly place?: string | undefined }
}) {
  const read = (file: Pick<JsonFile, 'read'>) => {
    try {
      return file.read()
    } catch {
      return undefined
    }
  }
  const cloudIn = (move: unknown) => {
    const { success, output } = v.safeParse(journalForm, move)
    return success ? (withoutMissing(output.cloud) as KeptCloud) : undefined
  }
  return (): Moved | undefined => {
    const [toCloud, toServer] = [read(journal), read(serverJournal)]
    // This computer stands still for the last part of a move, and goes on if that fails.
    if ([toCloud, toServer].some((move) => STILL_HERE.includes(Object(move).phase))) return undefined
    const kept = cloudIn(toCloud)
    if (kept) return kept
    // No move is under way, or it went no further than its marker.
    const { frozen, cloud, place } = marker()
    if (!frozen) return undefined
    // The server can have another address since.
    return place
      ? { server: { origin: cloudIn(toServer)?.origin ?? cloud, name: place } }
      : { origin: cloud, account: undefined }
  }
}
