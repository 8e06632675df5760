import type { Sender } from '../../platform/hub.ts'
import type { FilesLending } from '../files-sync/lent-copies/lending.ts'
import { folderThere } from '../ground/folder-there.ts'
import { activeRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { type AskingCloud, lentPathRows } from '../lending/away/lent-paths.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireLending } from './lending.ts'

/** What can take long is the start of the process that looks. */
const LOOK_MS = 15_000

/** The folders that are lent to a Cloud, for its page on screen and for the copies that Files keeps there. */
export function wireLentFolders({
  shell: { hub, desk },
  isRemoteClient,
  mainWindow,
  senders,
  places,
  lending,
  t,
}: Everywhere & { readonly lending: Pick<ReturnType<typeof wireLending>, 'open' | 'opened'> }): FilesLending {
  const myCloud = () => lending.opened()?.target.myCloud()

  async function cloudAsking(from: Sender): Promise<AskingCloud | undefined> {
    if (isRemoteClient() || !senders.ownCloudAsking(from)) return undefined
    const { sharing, lentFolders, target } = await lending.open()
    const place = senders.ownCloudPage(from) ? activeRemote(places.current()) : target.myCloud()
    return place && { lending: () => sharing.lentToCloud(place), lend: (path) => lentFolders.lend(place, path) }
  }

  answerRows(
    hub,
    lentPathRows({
      cloudAsking,
      async look(asked) {
        // One dead disk would hold up all that bots do here.
        if (!(await folderThere(asked.path))) throw new Error('It is not there.')
        const { jobs } = await lending.open()
        return jobs.ask('path of a page', asked, AbortSignal.timeout(LOOK_MS))
      },
      choose: () => desk.pickFolder({ title: t('native.picker.shareFolder') }, mainWindow.current()),
      desk,
    }),
  )

  async function atMyCloud<Done>(work: (place: RemoteEntry) => Promise<Done>): Promise<Done | undefined> {
    const place = myCloud()
    return place && work(place)
  }

  return {
    now() {
      const place = myCloud()
      const lent = place && lending.opened()?.sharing.lentToCloud(place)
      return lent && { place: place.id, lent }
    },
    takesMore() {
      const place = myCloud()
      return place !== undefined && lending.opened()?.sharing.takesMore(place) === true
    },
    lend: (path, how) => atMyCloud(async (place) => (await lending.open()).lentFolders.lend(place, path, how)),
    unlend: (id) => atMyCloud(async (place) => (await lending.open()).lentFolders.unlend(place, id)),
  }
}
