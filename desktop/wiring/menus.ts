import type { MenuItem } from '../../platform/desk.ts'
import type { Shell } from '../../platform/shell.ts'
import type { HeldLease } from '../app/launch/data-folders.ts'
import { createCloudMenu } from '../app/menus/cloud-menu.ts'
import { createColorDots } from '../app/menus/color-dot.ts'
import { keepApplicationMenu } from '../app/menus/keep-application-menu.ts'
import { createMenuAction } from '../app/menus/menu-action.ts'
import { installPlaceSwitcher } from '../app/menus/place-switcher.ts'
import { installSettingsPlaces } from '../app/menus/settings-places.ts'
import type { LoginItem } from '../app/native/login-item.ts'
import type { Log } from '../ground/log.ts'
import { isRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import type { NativeWords } from '../ground/words/native-text.ts'
import type { PageClasses } from '../pages/senders/page-classes.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import type { Circle } from '../places/rail/circle.ts'
import { createSwitcherRows } from '../places/rows/switcher-rows.ts'
import { HOME_SCREEN_PATH, showsThisComputer } from '../places/switching/shown-page.ts'
import { createSettingsFile, localPageShown } from '../this-computer/credentials/settings-file.ts'
import type { Account } from './account.ts'
import type { Buying } from './buying.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireSwitching } from './switching.ts'

/** The app's menu and the menu of places. Clouds join them with the person's account. */
export function wireMenus({
  shell,
  isRemoteClient,
  places,
  switching,
  localServer,
  lease,
  mainWindow,
  senders,
  loginItem,
  lent,
  errorBox,
  account,
  circles,
  buying,
  signInToOrganization,
  words,
  log,
}: {
  shell: Shell
  isRemoteClient: () => boolean
  places: SavedPlaces
  switching: ReturnType<typeof wireSwitching>
  localServer: Pick<ReturnType<typeof wireLocalServer>, 'request'>
  lease: HeldLease
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: PageClasses
  loginItem: LoginItem
  /** Who uses this computer, and what stops them. */
  lent: () => readonly MenuItem[] | undefined
  errorBox: (title: string, body: string) => Promise<unknown>
  account: Account
  /** As the rail shows them. */
  circles: () => readonly Circle[]
  buying: Buying
  signInToOrganization: () => void
  words: NativeWords
  log: Log
}) {
  const { desk, hub, life } = shell
  const { request } = localServer
  const { goTo, home } = switching
  const { t } = words
  const window = mainWindow.current
  const run = createMenuAction({ errorBox, t })
  /** My Cloud's saved place. */
  const savedCloud = () =>
    places.current().environments.find((place) => isRemote(place) && place.origin === account.myCloud())

  const actions = {
    switchTo: goTo,
    forget: (id: string) => switching.forget(id),
    connectAnother: () => buying.settings.openWorkspaceSettings(),
    hasThisComputer: () => home.current().server === undefined,
  }
  const cloudMenu = createCloudMenu({
    offers: buying.offers,
    savedCloud,
    statusLine: buying.planLine,
    iconFor: createColorDots(shell.pictures),
    addCloud: buying.addCloud,
    run,
    words,
  })
  const menu = keepApplicationMenu({
    desk,
    platform: process.platform,
    appName: life.facts.name,
    places: { ...actions, current: places.current, addFromClipboard: () => void switching.addFromClipboard() },
    isRemoteClient,
    cloudMenu,
    cloudHome() {
      const origin = home.cloudOrigin()
      return origin === undefined ? undefined : { origin, onBack: () => void run(switching.connectCloud) }
    },
    settingsFile: createSettingsFile({
      here: () =>
        localPageShown({
          isRemoteClient,
          pageUrl: window()?.page.url() ?? '',
          localOrigin: mainWindow.localOrigin(),
          homePath: HOME_SCREEN_PATH,
        }),
      dataDir: lease.dir,
      request,
      desk,
      t,
      log,
    }),
    loginItem,
    lent,
    openSettings: () => window()?.page.send('app:open-settings'),
    signInToOrganization,
    run,
    t,
  })
  installPlaceSwitcher({
    hub,
    desk,
    workspaceOnly: senders.workspaceOnly,
    mainWindow: window,
    platform: process.platform,
    places: {
      ...actions,
      switcherRows: createSwitcherRows({
        places,
        platform: process.platform,
        cloudHome: home.cloudOrigin,
        // On a server of the person's own, the bots live on neither of the two that the line names.
        savedCloud: () => (home.current().server ? undefined : savedCloud()),
        botsAway: home.away,
        request,
        words,
      }),
    },
    workspaces: switching.workspaces,
    homeAlone: switching.homeAlone,
    cloudOffers: buying.offers,
    cloudMenu,
    run,
    t,
  })

  installSettingsPlaces({
    hub,
    desk,
    workspaceOnly: senders.workspaceOnly,
    mainWindow: window,
    rail: () => circles().map((circle) => (circle.id === LOCAL_ID ? { ...circle, name: t('place.local') } : circle)),
    open: goTo,
    shows: (id) => id === (showsThisComputer(window()) ? LOCAL_ID : places.current().activeId),
    openSettings: (page) => window()?.page.send('app:open-settings', page),
  })

  return menu
}
