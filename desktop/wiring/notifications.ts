import type { Sender } from '../../platform/hub.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { isRemote, LOCAL_ID, normalizeOrigin, savedPlace } from '../ground/saved-places/environments.ts'
import { serverAt } from '../places/environments/edits.ts'
import { HOME_SCREEN_PATH } from '../places/switching/shown-page.ts'
import type { BannerPlace } from '../presence/notifications/banner-clicks.ts'
import type { Asker, Notifications } from '../presence/notifications/notifications.ts'
import { profilePlace } from '../this-computer/workspaces/switcher-workspaces.ts'
import type { NotificationNeeds } from './open-notifications.ts'

/** What bots have to say while nobody looks, and the way back to them. */
export function wireNotifications(needs: Omit<NotificationNeeds, 'placeAt'>) {
  const { shell, places, lease, mainWindow, senders, account, switching } = needs
  /** The launch doesn't wait for all this to load. */
  const { open, opening } = onFirstUse(async () => {
    const { openNotifications } = await import('./open-notifications.ts')
    return openNotifications({ ...needs, placeAt })
  })

  /** The place whose page stands at an address. All folders and workspaces of this computer share one. */
  function placeAt(url: string): BannerPlace | undefined {
    const origin = normalizeOrigin(url)
    if (origin !== mainWindow.localOrigin()) {
      const server = serverAt(places.current(), origin)
      if (server) return savedAs(server.id)
      return origin !== undefined && origin === account.myCloud()
        ? { id: 'cloud', open: switching.openMyCloud }
        : undefined
    }
    if (URL.parse(url)?.pathname === HOME_SCREEN_PATH) return undefined
    const workspace = switching.clean.profile()
    if (workspace === undefined) return savedAs(folderOnScreen() ?? LOCAL_ID)
    const id = profilePlace(workspace)
    return { id, open: () => switching.clicks.ask(id, (stale) => switching.ways.workspace(workspace, stale)) }
  }

  const savedAs = (id: string): BannerPlace => ({
    id,
    // It may have been forgotten since.
    open: async () =>
      savedPlace(places.current(), id) && switching.clicks.ask(id, (stale) => switching.ways.place(id, stale)),
  })
  const folderOnScreen = () =>
    places.current().environments.find((entry) => !isRemote(entry) && entry.dataDir === lease.dir())?.id

  /** Only the window's own page, and only one that may notify. */
  function asking({ page, frame }: Sender): Asker | undefined {
    if (page !== mainWindow.current()?.page || !frame?.main) return undefined
    const url = frame.url()
    const mayNotify = senders.permissions()?.check({ page, name: 'notifications', url, isMainFrame: true })
    const [place, origin] = [placeAt(url), normalizeOrigin(url)]
    return mayNotify && place && origin ? { page, place, origin } : undefined
  }

  /** What each question is answered with, and what others than such a page learn. */
  const channels: Readonly<
    Record<string, [answer: (notes: Notifications, from: Asker, given: unknown) => unknown, others: false | null]>
  > = {
    'desktop-notifications:show': [(notes, from, given) => notes.show(from, given), false],
    'desktop-notifications:status': [(notes) => notes.status(), null],
    'desktop-notifications:test': [(notes, from, given) => notes.test(from, given), null],
    'desktop-notifications:open-settings': [(notes) => notes.openSettings(), false],
  }
  for (const [channel, [answer, others]] of Object.entries(channels))
    shell.hub.answer(channel, async (sender, given) => {
      const from = asking(sender)
      return from ? answer((await open()).notifications, from, given) : others
    })

  return {
    /** The window's page has come to rest. */
    arrived: () => void opening()?.then(({ clicks }) => clicks.arrived()),
  }
}
