import type { Sender } from '../../platform/hub.ts'
import type { WaitingAccount } from '../cloud/accounts/account-circles.ts'
import { createAccountPages } from '../cloud/accounts/account-pages.ts'
import { accountInUse } from '../cloud/accounts/account-row.ts'
import type { Accounts } from '../cloud/accounts/accounts.ts'
import { installAccountsSheet, onlyOn } from '../cloud/accounts/accounts-sheet.ts'
import { installColorChannels } from '../cloud/circles/color-channels.ts'
import { railPlaces } from '../cloud/circles/rail-places.ts'
import { installAddCloudChannels } from '../cloud/cloud-account/add-cloud-channels.ts'
import { createAddedCloudNotice } from '../cloud/cloud-account/added-cloud-notice.ts'
import { activeRemote, isRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import type { OwnHome } from '../moves/own-home/own-home.ts'
import { withPlaceColor, withPlaceName } from '../places/environments/edits.ts'
import { PENDING } from '../places/rail/circle.ts'
import { installConnectChannels } from '../places/rail/connect-channels.ts'
import { createRailAskers } from '../places/rail/rail-askers.ts'
import { installRailChannels } from '../places/rail/rail-channels.ts'
import { createWindowRail, RAIL_PATH } from '../places/rail/window-rail.ts'
import { createRailList } from '../places/saving/rail-list.ts'
import type { ServerStatus } from '../places/servers/place-reach.ts'
import { openComputerSettings } from '../places/switching/open-computer-settings.ts'
import type { Buying } from './buying.ts'
import type { Everywhere } from './everywhere.ts'

/** Every place as a circle, and the rail's page on which they stand. */
export function wireRail({
  shell,
  isRemoteClient,
  places,
  preferences,
  mainWindow,
  senders,
  switching,
  account,
  accounts,
  ownHome,
  openServerSettings,
  showApp,
  buying,
  together,
  hasMessages,
  serverStatus,
  listsCircle,
  t,
  log,
}: Everywhere & {
  /** The other accounts that are signed in here. */
  accounts: () => { waiting(): readonly WaitingAccount[] } & Pick<Accounts, 'switchTo' | 'listed' | 'handedOver'>
  ownHome: Pick<OwnHome, 'origin' | 'owns' | 'offers' | 'refresh' | 'start'>
  /** Where a server's address is typed. */
  openServerSettings: () => unknown
  /** Brings the app to the front. */
  showApp: () => unknown
  buying: () => Buying
  /** Whether the bots of several places stand in one list; nothing where that isn't offered. */
  together: () => { readonly on: boolean } | undefined
  /** Whether something waits for the person in a place that isn't on screen. */
  hasMessages: (id: string) => boolean
  /** How the servers are that the person saved by hand, as far as anybody has looked. */
  serverStatus: () => readonly (ServerStatus & { readonly id: string })[]
  /** Whether that list, on this computer's page, has the place of a circle. */
  listsCircle: (id: unknown) => boolean
}) {
  const { hub, windows, desk } = shell
  const { clicks, profiles } = switching
  const window = mainWindow.current
  const session = () => account.client()?.state()
  const isCloudHome = () => switching.home.cloudOrigin() !== undefined

  const circles = createRailList({
    places,
    railPlaces,
    isRemoteClient,
    cloudHome: switching.home.cloudOrigin,
    myCloud: account.myCloud,
    session() {
      const state = session()
      // Its circles keep their place while its sign-in is read.
      const listed = accounts().listed()
      return state && !state.account && listed ? { ...state, account: listed } : state
    },
    otherAccounts: () => accounts().waiting(),
    hasMessages,
    serverStatus,
    ownHome,
    workspaces: {
      offered: profiles.places,
      settling() {
        const waiting = profiles.settling()
        return waiting?.id === null ? waiting.name : undefined
      },
      running: switching.clean.profile,
    },
    placesTogether: together,
  })

  const rail = createWindowRail({
    windows,
    bridge: mainWindow.railBridge,
    address: () => mainWindow.localOrigin() + RAIL_PATH,
    // Unless the person wants it at all times, it comes for its sheets alone.
    wanted: () => !isRemoteClient() && preferences.placesBeside(),
    prefs: preferences,
    opening: () => clicks.target() !== undefined,
    changed: () => channels.changed(),
    newDocument: (isHeld) => accountsSheet.newDocument(isHeld),
    openComputer: (page) => openComputerSettings({ window, showLocal: () => switching.goTo(LOCAL_ID) }, page),
    log,
  })
  rail.install(hub)

  const askers = createRailAskers({
    isRail: rail.owns,
    workspaceOnly: senders.workspaceOnly,
    listsCircle,
  })
  installColorChannels({
    hub,
    shownPage: (_, handler) => senders.workspaceOnly(handler),
    circleMenu: askers.colorMenus,
    saved: places.current,
    session() {
      const state = session()
      return { clouds: state?.status === 'connected' ? state.clouds : undefined, homeOrigin: account.myCloud() }
    },
    circles,
    setCloudColor: async (id, swatch) => (await account.client()?.setCloudColor(id, swatch)) ?? { outcome: 'failed' },
    save(id, color) {
      const now = places.current()
      const next = withPlaceColor(now, id, color)
      if (next !== now) places.persistEnvironments(next)
    },
    t,
  })
  function choices() {
    const { organizations } = session() ?? {}
    const isOwn = !isRemoteClient()
    return {
      cloud: buying().offers.allowed(),
      link: isOwn,
      // It is typed in the settings on this computer's page, whose place My Cloud takes.
      address: isOwn && !isCloudHome(),
      account: accountInUse(session()) !== undefined,
      organization: organizations !== undefined && organizations.blocked !== 'off',
    }
  }
  const channels = installRailChannels({
    hub,
    askers,
    circles,
    choices,
    purchase() {
      const { adding, addCloud } = session() ?? {}
      return [adding, addCloud]
    },
    beside: rail.shown,
    clicks,
    open: switching.ways,
    workspaces: profiles,
    forget: (id) => switching.forget(id, { confirmed: true }),
    rename(id, name) {
      const now = places.current()
      const next = withPlaceName(now, id, name)
      if (next && next !== now) places.persistEnvironments(next)
      return next !== undefined
    },
    switchAccount: (id) => accounts().switchTo(id),
    accountHandedOver: () => accounts().handedOver(),
    makeHome: ownHome.start,
    removeCloud: () => account.client()?.hideCloud,
    pages: () => [window()?.page, rail.page()],
    t,
    log,
  })
  const isOwnPage = (from: Sender) => rail.owns(from) || senders.cloudPageAsking(from) === 'local'
  const ownPage = onlyOn(isOwnPage, "this app's own page")
  const accountPages = createAccountPages({ pages: senders, place: () => activeRemote(places.current()), ownHome })
  const accountsSheet = installAccountsSheet({ hub, ownPage, isPlacePage: accountPages.isPlacePage, rail })

  installConnectChannels({
    hub,
    askers,
    choices,
    add: {
      // Whoever has one buys another in the page itself.
      cloud: () => (isCloudHome() ? undefined : buying().addCloud('app_menu')),
      address: openServerSettings,
      link(link, code) {
        if (!link) return switching.addFromClipboard()
        return code === undefined ? switching.addFromLink(link) : switching.connect(link, code)
      },
    },
    probe: switching.probe,
    tailscalePeers: async () => (await import('../phone/tailnet/tailscale-check.ts')).listTailscalePeers(),
    t,
  })

  /** Opens a Cloud that was made only now, as a click on its circle does. */
  function openCloud(id: string) {
    const saved = places.current().environments.find((place) => isRemote(place) && place.cloud?.id === id)
    return clicks.ask(saved?.id ?? PENDING + id, (stale) => switching.ways.cloud(id, stale))
  }
  const addSheet = installAddCloudChannels({
    hub,
    guard: askers.ownPages,
    account: account.client,
    openCloud,
    clipboard: desk.clipboard,
    t,
  })

  return {
    ...rail,
    announceAddedCloud: createAddedCloudNotice({
      desk,
      sheetInFront: () => addSheet.sheetOpen() && window()?.state().focused === true,
      open(id) {
        showApp()
        return openCloud(id)
      },
      shown: () => account.client()?.addDone(),
      t,
    }),
    circles,
    ownPage,
    mayKnowAccount: accountPages.mayKnow,
    /** Draws it again, if anything on it has changed. */
    changed() {
      rail.refresh()
      channels.changed()
    },
  }
}
