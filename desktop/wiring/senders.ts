import type { Sender } from '../../platform/hub.ts'
import type { Page } from '../../platform/pages.ts'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import type { CloudListEntry } from '../cloud/clouds/cloud-list.ts'
import type { HomeWindow } from '../cloud/home-window/home-window.ts'
import { activeRemote, savedCloudHomeOrigin } from '../ground/saved-places/environments.ts'
import { installCapabilities } from '../pages/capabilities/capability-channel.ts'
import type { CuaConnection } from '../pages/capabilities/driver-connection.ts'
import { type AppPermissions, appPermissionHandlers } from '../pages/permissions/app-permissions.ts'
import { answerBridgeQuestions, createPageClasses } from '../pages/senders/page-classes.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import type { MicrophoneConsent } from '../places/saving/microphone-consent.ts'
import type { Account } from './account.ts'
import type { wireMainWindow } from './main-window.ts'

/** Which pages may ask for what. The facts of the sign-in and of saved places come with those areas. */
export function wireSenders({
  shell,
  isRemoteClient,
  mainWindow,
  appWindows,
  places,
  env,
  account,
  railPage,
  home,
  computerDriver,
}: {
  shell: Shell
  isRemoteClient: () => boolean
  mainWindow: ReturnType<typeof wireMainWindow>
  appWindows: AppWindows
  places: SavedPlaces
  env: NodeJS.ProcessEnv
  account: Account
  railPage: () => Page | undefined
  home: () => Pick<HomeWindow, 'pageOrigin'>
  computerDriver: () => CuaConnection | undefined
}) {
  const classes = createPageClasses<CloudListEntry>({
    mainWindow: mainWindow.current,
    activeOrigin: () => mainWindow.place.remote()?.origin,
    savedOrigins: mainWindow.place.savedOrigins,
    myCloud: account.myCloud,
    ownCloud: (origin) => account.client()?.otherOwnCloudAt(origin),
    homeOrigin: () => home().pageOrigin(),
    rememberedCloud: () => savedCloudHomeOrigin(places.current()),
    signInRestored: account.isRestored,
    isRemoteClient,
  })
  answerBridgeQuestions(shell.hub, classes)
  const { broadcastDesktopCapabilities } = installCapabilities({
    hub: shell.hub,
    pages: () => [...appWindows.all().map(({ page }) => page), railPage()],
    ownCloudAsking: classes.ownCloudAsking,
    facts: () => ({
      env,
      packaged: shell.life.facts.packaged,
      frame: mainWindow.frameNow(),
      localConnection: computerDriver(),
    }),
  })
  shell.hub.answer(
    'desktop:relaunch',
    classes.thisComputerOnly('desktop:relaunch', (from) => {
      classes.requireMainWindowSender(from)
      mainWindow.relaunch()
      return true
    }),
  )

  let permissions: AppPermissions | undefined

  return {
    ...classes,
    broadcastDesktopCapabilities,
    /** Which of the window's own pages asks. */
    pageKind: (from: Sender) =>
      classes.cloudPageAsking(from) ?? (classes.activePageOrigin(from) ? 'server' : undefined),
    permissions: () => permissions,
    /** Once this computer's own pages are known: until then every permission is refused. */
    installPermissions(microphone: MicrophoneConsent) {
      permissions = appPermissionHandlers({
        rendererOrigin: mainWindow.localOrigin,
        mainContents: () => mainWindow.current()?.page,
        cloudHomeOrigin: account.myCloud,
        cloudHomeRestoring: account.restoring,
        homeOrigin: () => home().pageOrigin(),
        activeRemoteOrigin: () => mainWindow.place.remote()?.origin,
        activeRemoteMicrophone: () => activeRemote(places.current())?.microphone === true,
        activeRemoteInDoubt: microphone.inDoubt,
        askRemoteMicrophone: (origin) => (origin ? microphone.ask(origin) : undefined),
      })
      shell.profiles.get().setPermissions(permissions)
    },
  }
}
