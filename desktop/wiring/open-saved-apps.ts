import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { AppWindow } from '../../platform/windows.ts'
import { keepZoom } from '../app/main-window/kept-zoom.ts'
import { windowBackground } from '../app/main-window/window-chrome.ts'
import { jsonFile } from '../ground/json-file.ts'
import { isRemote } from '../ground/saved-places/environments.ts'
import { createDesktopFolder } from '../launchers/installer/desktop-folder.ts'
import { createAppInstaller } from '../launchers/installer/installer.ts'
import { pageRequests } from '../launchers/installer/page-requests.ts'
import { launchersHere, runProgram } from '../launchers/installer/systems.ts'
import { createSavedAppWindows } from '../launchers/saved-apps/app-windows.ts'
import { createWindowSizes } from '../launchers/saved-apps/window-sizes.ts'
import { externalWebUrl } from '../pages/files/external-link.ts'
import { cleanWorkspaceDir, profileAt, profilesDir } from '../this-computer/workspaces/folders.ts'
import { createProfileRegistry } from '../this-computer/workspaces/profile-registry.ts'
import type { Everywhere } from './everywhere.ts'

export interface SavedAppNeeds extends Everywhere {
  readonly addContextMenu: (window: AppWindow) => void
}

/** Makes what puts saved apps among the person's programs and shows them in windows of their own, once somebody needs it. */
export function openSavedApps({
  shell: { life, desk, windows, pictures },
  env,
  path,
  icon,
  places,
  defaultDir,
  lease,
  appWindows,
  mainWindow,
  addContextMenu,
  log,
}: SavedAppNeeds) {
  const home = life.folder('home')
  const folder = path('app-install')
  const work = join(folder, 'work')
  const { system, works } = launchersHere(process.platform, { home, env, folder, work })
  const workspaces = createProfileRegistry({ dataDir: () => defaultDir })

  /** Whether the person still has a data folder on this computer. Its disk may be away. */
  function isListed(dir: string): boolean {
    const saved = places.current().environments.filter((entry) => !isRemote(entry))
    if ([defaultDir, cleanWorkspaceDir(defaultDir), ...saved.map(({ dataDir }) => dataDir)].some(isSame(dir)))
      return true
    const workspace = profileAt(defaultDir, dir)
    return workspace !== undefined && (workspaces.get(workspace) !== null || !existsSync(profilesDir(defaultDir)))
  }

  const installer = createAppInstaller({
    system,
    available: life.facts.packaged && works,
    folder,
    work,
    findDesktop: createDesktopFolder({
      platform: process.platform,
      home,
      named: () => life.folder('desktop'),
      run: runProgram,
    }),
    dataDirs: { usual: defaultDir, running: lease.dir, isListed },
    pictures,
    trash: desk.trash,
    log,
  })

  return {
    installer,
    pageRequests,
    windows: createSavedAppWindows({
      windows,
      bridge: mainWindow.savedAppBridge,
      icon,
      colour: () => windowBackground(windows.dark()),
      sizes: createWindowSizes({ file: jsonFile(path('app-windows.json')), log }),
      made(window) {
        appWindows.setAside(window)
        addContextMenu(window)
        keepZoom(window, { file: jsonFile(path('app-zoom.json')), log })
      },
      launcherOf: installer.windowDetails,
      async openOutside(url) {
        try {
          await desk.openLink(externalWebUrl(url))
        } catch {
          // Nothing that the system should open for a page, or nobody takes it.
        }
      },
      log,
    }),
  }
}

const isSame = (dir: string) => (other: string) => resolve(other) === resolve(dir)
