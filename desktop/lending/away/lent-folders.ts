import { randomUUID } from 'node:crypto'
import type { LentFolder } from '../../files-sync/lent-copies/lending.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { CloudLendingState, ComputerSharing } from '../computer-sharing.ts'
import type { Folders } from '../grants/folders.ts'

const switchesOf = ({ screen, internet, chrome, terminal }: CloudLendingState) => ({
  ...{ screen, internet, chrome, terminal },
})

/** One folder more or less for a Cloud of the person's own. All else that it is lent stays. */
export function createLentFolders({
  sharing,
  folders,
}: {
  readonly sharing: Pick<ComputerSharing, 'cloudState' | 'lentToCloud' | 'saveCloud' | 'takeBack' | 'revoke'>
  readonly folders: Pick<Folders, 'check'>
}) {
  return {
    /** Fails where it can't be lent. Nothing where another change came first. */
    async lend(place: RemoteEntry, path: string, { write } = { write: false }): Promise<LentFolder | undefined> {
      // What ended by itself may go on: this one alone would take its place.
      if (!sharing.lentToCloud(place)) return undefined
      const state = sharing.cloudState(place)
      const [added] = await folders.check([{ id: randomUUID(), path, write }], { homeEdits: true })
      if (!added) return undefined
      const lent = state.enabled ? state.folders : []
      const isIt = (folder: LentFolder) => folder.path === added.path
      const known = lent.find(isIt)
      if (known) return known
      const switches = state.enabled ? switchesOf(state) : {}
      return (await sharing.saveCloud(place, { folders: [...lent, added], ...switches })).folders.find(isIt)
    },
    async unlend(place: RemoteEntry, id: string): Promise<void> {
      const state = sharing.cloudState(place)
      if (!state.enabled || !state.folders.some((folder) => folder.id === id)) return
      const isLast = state.folders.length === 1 && !Object.values(switchesOf(state)).includes(true)
      if (isLast) sharing.revoke(place)
      else await sharing.takeBack(place, id)
    },
  }
}
