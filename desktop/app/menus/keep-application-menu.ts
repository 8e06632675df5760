import type { Desk, MenuItem } from '../../../platform/desk.ts'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { buildApplicationMenu } from './application-menu.ts'
import type { CloudMenu } from './cloud-menu.ts'
import type { RunMenuAction } from './menu-action.ts'
import { type PlaceActions, placeItemActions } from './place-actions.ts'
import type { ServerMenu } from './server-menu.ts'

interface Needs {
  readonly desk: Pick<Desk, 'setAppMenu'>
  readonly platform: NodeJS.Platform
  readonly appName: string
  readonly places: PlaceActions & {
    current(): EnvironmentsState
    /** Whether this computer is a place: not once a server of the person's own is their home. */
    hasThisComputer(): boolean
    /** Shows a box of its own when it fails. */
    addFromClipboard(): void
  }
  readonly isRemoteClient: () => boolean
  readonly cloudMenu: CloudMenu
  readonly cloudHome: () => ServerMenu['home']
  readonly settingsFile: {
    /** Whether this computer's own page is on screen. */
    available(): boolean
    /** Whether that has changed since it was last asked. */
    flipped(): boolean
    open(): unknown
    reload(): unknown
  }
  readonly loginItem: { available(): boolean; chosen(): boolean; choose(on: boolean): void }
  /** Who uses this computer, and what stops them. */
  readonly lent: () => readonly MenuItem[] | undefined
  readonly openSettings: () => void
  readonly signInToOrganization: () => void
  readonly run: RunMenuAction
  readonly t: NativeText
}

/** Keeps the menu of the whole app in step with what it shows. */
export function keepApplicationMenu(needs: Needs) {
  const { desk, places, cloudMenu, settingsFile, loginItem, run, t } = needs
  let lastCloud = ''

  function refresh() {
    const { sublabels, onAddCloud } = cloudMenu()
    const menu = buildApplicationMenu({
      platform: needs.platform,
      appName: needs.appName,
      places: places.current(),
      localPlace: places.hasThisComputer(),
      isRemoteClient: needs.isRemoteClient(),
      ...placeItemActions(places, run),
      onAddFromClipboard: places.addFromClipboard,
      onOrganizationSignIn: needs.signInToOrganization,
      onOpenSettings: needs.openSettings,
      sublabels,
      onAddCloud,
      home: needs.cloudHome(),
      settingsFile: {
        enabled: settingsFile.available(),
        onOpen: () => void settingsFile.open(),
        onReload: () => void settingsFile.reload(),
      },
      lent: needs.lent(),
      openAtLogin: loginItem.available() ? { checked: loginItem.chosen(), onToggle: toggleLogin } : undefined,
      t,
    })
    desk.setAppMenu(menu)
  }

  function toggleLogin(on: boolean) {
    // A system that refuses leaves the tick where it was.
    void run(() => loginItem.choose(on))
    refresh()
  }

  return {
    /** For any change of what the menu shows: the places, the language, the login item. */
    refresh,
    /** For each new state of the Cloud account, most of which leave the menu as it is. */
    cloudChanged() {
      const { sublabels, onAddCloud } = cloudMenu()
      const cloud = JSON.stringify([onAddCloud !== undefined, sublabels])
      if (cloud === lastCloud) return
      lastCloud = cloud
      refresh()
    },
    /** The main window shows another page. */
    pageChanged() {
      if (settingsFile.flipped()) refresh()
    },
  }
}
