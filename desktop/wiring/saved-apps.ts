import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseAppLink } from '../app/links/app-links.ts'
import { chatLinkFrom } from '../app/links/chat-links.ts'
import { bringBack } from '../app/native/bring-back.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { isRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import { reasonOf } from '../ground/steps.ts'
import { senderOrigin } from '../pages/senders/local-origin.ts'
import { profileAt } from '../this-computer/workspaces/folders.ts'
import { profilePlace } from '../this-computer/workspaces/switcher-workspaces.ts'
import type { SavedAppNeeds } from './open-saved-apps.ts'

/** What this computer's page may ask of the installer. */
const REQUESTS = [
  ...(['app-install:install', 'app-install:uninstall', 'app-install:list', 'app-install:cleanup'] as const),
  ...(['app-install:add-to-desktop', 'app-install:remove-from-desktop'] as const),
]

/** Saved apps in windows of their own, and the launchers that open them. */
export function wireSavedApps(
  needs: SavedAppNeeds & {
    /** Brings the main window up on a chat. */
    readonly openChat: (link: string) => boolean
    /** The startup screen stands for the main window. */
    readonly isStarting: () => boolean
  },
) {
  const { path, server, places, defaultDir, lease, mainWindow, senders, switching, openChat, isStarting, log } = needs
  const { otherComputer, t } = needs
  const { hub, desk } = needs.shell
  /** The launch doesn't wait for all this to load. */
  const { open, opened } = onFirstUse(async () => (await import('./open-saved-apps.ts')).openSavedApps(needs))

  for (const channel of REQUESTS) {
    const answer = async (_from: unknown, given: unknown) => {
      // The page speaks of the data folder that is being left.
      if (!server.ready) throw new Error(`${channel} is only available while using the local server`)
      const { installer, pageRequests } = await open()
      return pageRequests[channel](installer, given)
    }
    hub.answer(channel, senders.localWorkspaceOnly(channel, answer))
  }
  hub.answer(
    'local-apps:open-window',
    senders.localOrHome('local-apps:open-window', async (from, id) => {
      const origin = senderOrigin(from)
      return (await open()).windows.open(origin, id) !== undefined
    }),
  )
  hub.answer('local-apps:open-chat', ({ page, frame }, given) => {
    const link = chatLinkFrom(given)
    const isAsking = frame?.main && opened()?.windows.holds(page)
    return Boolean(isAsking) && link !== null && !parseAppLink(link) && openChat(link)
  })

  /** Only one data folder is open at a time: the app's own has to be, as after a click on its place. */
  async function openFolder(dir: string) {
    const { clicks, ways, profiles } = switching
    const workspace = profileAt(defaultDir, dir)
    if (workspace) {
      await clicks.ask(profilePlace(workspace), (stale) => ways.workspace(workspace, stale))
      return
    }
    const saved = places.current().environments.find((entry) => !isRemote(entry) && resolve(entry.dataDir) === dir)
    const id = dir === resolve(defaultDir) ? LOCAL_ID : saved?.id
    const home = profiles.mode()
    // This computer as a place is another folder then.
    if (id === LOCAL_ID && (home === 'cloud' || home === 'server')) await profiles.toCopy()
    else if (id) await clicks.ask(id, (stale) => ways.place(id, stale))
  }

  /** Launchers whose apps' data folders are being opened. */
  let waiting = 0

  async function openLaunched(id: string) {
    const other = otherComputer.get()
    if (other) {
      const message = t('native.savedApp.rests', { name: other.serverName })
      await desk.ask({ kind: 'info', message, buttons: [t('native.common.ok')] }, mainWindow.current())
      return
    }
    const { installer, windows } = await open()
    const dir = installer.dataDirOf(id)
    // The one that is open now may be about to make way for another launcher's.
    if (dir && (waiting > 0 || resolve(dir) !== resolve(lease.dir()))) {
      waiting += 1
      await openFolder(resolve(dir)).finally(() => {
        waiting -= 1
      })
    }
    const window = windows.open(mainWindow.localOrigin(), id)
    const main = mainWindow.current()
    if (!window || !main || !isStarting()) return
    // The launch still has its main window to show, and the person asked for this one.
    const off = main.on('show', () => {
      off()
      if (window.alive() && window.state().visible) bringBack(window)
    })
  }

  /** The app whose launcher was used last. Whoever clicks twice wants one window, once its data folder is open. */
  let underWay: string | undefined

  return {
    /** Whether an app of the data folder that is open is in use, or about to be. */
    isOpenHere: () => waiting > 0 || opened()?.windows.isOpenOn(mainWindow.localOrigin()) === true,
    /** A launcher was used. False while no app can be shown yet. */
    launch(id: string): boolean {
      if (!server.ready) return false
      if (underWay === id) return true
      underWay = id
      openLaunched(id)
        .catch((error) => log(`saved app: ${reasonOf(error)}`))
        .finally(() => {
          if (underWay === id) underWay = undefined
        })
      return true
    },
    /** Launchers go on working where the desktop app was moved. */
    renewLaunchers() {
      if (!existsSync(join(path('app-install'), 'installed.json'))) return
      open()
        .then(({ installer }) => installer.refreshTargets())
        .catch((error) => log(`[app-install] launchers not renewed: ${reasonOf(error)}`))
    },
  }
}
