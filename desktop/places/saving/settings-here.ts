import type { MainWindow } from '../../app/main-window/main-window.ts'
import { activeRemote } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { PlaceSwitch } from '../switching/place-switch.ts'
import { showsThisComputer, tellThisComputer } from '../switching/shown-page.ts'
import type { Switching } from '../switching/switching.ts'

interface Needs {
  readonly places: Pick<SavedPlaces, 'current'>
  readonly mainWindow: Pick<MainWindow, 'current' | 'create' | 'navigate'>
  readonly goTo: Switching['goTo']
  readonly toThisComputer: Switching['toThisComputer']
  readonly clicks: Pick<PlaceSwitch<unknown>, 'target'>
  /** The address of this computer's own page. */
  readonly localPage: () => string
  readonly serverReady: () => boolean
  /** Whether this app only shows another computer. */
  readonly isRemoteClient: () => boolean
  /** Brings the app forward. */
  readonly reveal: () => void
  readonly home: {
    /** Works out anew where the person's home is. */
    refresh(): Promise<{ readonly kind: string }>
    show(place: 'cloud'): Promise<unknown>
  }
  readonly cloudAccount: {
    /** Development runs can't sign in to every hosted service. */
    canSignIn(): boolean
    /** Settles when the saved sign-in is there, or takes too long. */
    restored(): Promise<unknown>
    /** My Cloud's address. */
    origin(): string | undefined
    /** A purchase made here is under way. */
    buying(): boolean
    refresh(): Promise<unknown>
  }
  readonly t: NativeText
}

/** The settings of Clouds and of saved servers, which only this computer's own page has. */
export function createSettingsHere(needs: Needs) {
  const { places, mainWindow, goTo, toThisComputer, clicks, localPage, home, cloudAccount } = needs

  /** Tells the page when it is on screen. Otherwise takes the window there, to an address that says the same. */
  async function openSettings(settings: Readonly<Record<string, string>>, ...message: [string, ...unknown[]]) {
    const window = mainWindow.current()
    if (!window?.page.loading() && tellThisComputer(window, ...message)) return
    const state = places.current()
    await (activeRemote(state) ? toThisComputer() : goTo(state.activeId))
    // The person may have chosen another place meanwhile.
    if (clicks.target() || !showsThisComputer(mainWindow.current())) return
    await mainWindow.navigate(new URL(`?${new URLSearchParams(settings)}`, localPage()).href)
  }

  async function showSheet(page: string) {
    if (!mainWindow.current()) mainWindow.create({ deferNavigation: true })
    needs.reveal()
    await openSettings({ 'desktop-settings': page }, 'app:open-settings', page)
  }

  return {
    /** For the app's link to its Clouds. Fails with a sentence for the person. */
    async openCloudEntry(): Promise<true> {
      // As another computer's window, no installed app can sign in either.
      if (needs.isRemoteClient()) throw new Error(needs.t('native.cloud.otherComputer'))
      if (!cloudAccount.canSignIn()) throw new Error('Zelk Cloud requires the installed desktop app.')
      if (!needs.serverReady())
        throw new Error('This installation is unavailable. Restart the app and open My Cloud again.')
      await cloudAccount.restored()
      if ((await home.refresh()).kind !== 'computer') {
        await home.show('cloud')
        return true
      }
      const remote = activeRemote(places.current())
      const showsCloud = remote !== undefined && remote.origin === cloudAccount.origin()
      if (!mainWindow.current()) mainWindow.create({ deferNavigation: !showsCloud })
      if (showsCloud) return true

      const page = cloudAccount.buying() ? 'cloud-add' : 'cloud'
      cloudAccount.refresh().catch(() => {})
      await openSettings({ 'desktop-settings': page }, 'app:open-settings', page)
      return true
    },

    /** The sheet on which the person buys a Cloud. Started from the how-to, it goes on from there. */
    async openCloudAdd(source: 'app_menu' | 'app_howto'): Promise<void> {
      if (!needs.serverReady()) return
      await cloudAccount.restored()
      await showSheet(source === 'app_howto' ? 'cloud-add-howto' : 'cloud-add')
    },

    /** The account's settings, for a Cloud that doesn't open since nobody is signed in there. */
    async openCloudSettings(): Promise<void> {
      if (cloudAccount.canSignIn() && !needs.isRemoteClient() && needs.serverReady()) await showSheet('cloud-settings')
    },

    /** Where people sign in with an organization. */
    openOrganization: () => showSheet('organization'),

    /** Opens the saved servers' settings; with a computer's id, at sharing this computer with it. */
    async openWorkspaceSettings(computerId?: unknown): Promise<void> {
      if (!mainWindow.current()) return
      const id = typeof computerId === 'string' && computerId ? computerId : undefined
      const settings = { 'desktop-settings': 'workspaces', ...(id && { 'share-computer': id }) }
      await openSettings(settings, 'workspaces:open-settings', id)
    },
  }
}
