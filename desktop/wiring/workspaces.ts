import type { Shell } from '../../platform/shell.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import type { Log } from '../ground/log.ts'
import { activeRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import type { OwnHome } from '../moves/own-home/own-home.ts'
import { withActive } from '../places/environments/edits.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import type { KnownServers } from '../places/servers/known-servers.ts'
import type { HomePlaces } from '../places/start/home-places.ts'
import { createLastWorkspace } from '../places/start/last-workspace.ts'
import type { FolderSwitch } from '../places/switching/folder-switch.ts'
import type { PlaceSwitch, Stale } from '../places/switching/place-switch.ts'
import { showsThisComputer } from '../places/switching/shown-page.ts'
import { createCleanWorkspace } from '../this-computer/workspaces/clean-workspace.ts'
import { createLocalProfiles } from '../this-computer/workspaces/local-profiles.ts'
import { createProfileRegistry } from '../this-computer/workspaces/profile-registry.ts'
import { switcherWorkspaces } from '../this-computer/workspaces/switcher-workspaces.ts'
import type { Tell } from './ground.ts'
import type { wireHomeWindow } from './home-window.ts'
import type { wireMainWindow } from './main-window.ts'

/** This computer's own workspaces, beside its usual folder or, once the bots live elsewhere, in its place. */
export function wireWorkspaces({
  shell,
  isRemoteClient,
  launch,
  places,
  knownServers,
  homePlaces,
  defaultDir,
  folders,
  clicks,
  mainWindow,
  busy,
  homeWindow,
  tell,
  ownHome,
  errorBox,
  t,
  log,
}: {
  shell: Shell
  isRemoteClient: () => boolean
  launch: LaunchState
  places: SavedPlaces
  knownServers: Pick<KnownServers, 'isStranger'>
  homePlaces: HomePlaces
  defaultDir: string
  folders: FolderSwitch
  clicks: Pick<PlaceSwitch<unknown>, 'ask' | 'turn'>
  mainWindow: Pick<ReturnType<typeof wireMainWindow>, 'current' | 'create' | 'navigate' | 'ownPage'>
  /** What the running server works on, or null. */
  busy: () => Promise<{ readonly name: string } | null>
  homeWindow: () => Pick<
    ReturnType<typeof wireHomeWindow>,
    'cloudOrigin' | 'away' | 'workspace' | 'showWorkspace' | 'show' | 'leave' | 'cancel'
  >
  tell: Tell
  ownHome: () => Pick<OwnHome, 'home' | 'origin'>
  errorBox: (title: string, body: string) => Promise<unknown>
  t: NativeText
  log: Log
}) {
  const { packaged } = shell.life.facts
  const dataDir = () => defaultDir
  /** They need a server of this computer's own. */
  const allowed = () => packaged && !isRemoteClient()
  const clean = createCleanWorkspace({
    dataDir,
    running: folders.dir,
    swap: (dir, how) => folders.switchLocalEnvironmentTo(dir, LOCAL_ID, { quiet: true, ...how }),
    switchSettled: folders.settled,
    allowed,
    turn: clicks.turn,
    isElsewhere: () => activeRemote(places.current()) !== undefined,
    afterSwap: [{ name: 'areas', run: tell.workspaceChanged }],
    t,
    log,
  })
  const profiles = createLocalProfiles({
    registry: createProfileRegistry({ dataDir }),
    clean,
    dataDir,
    home() {
      if (homeWindow().cloudOrigin()) return 'cloud'
      if (ownHome().origin()) return 'server'
      return homeWindow().away() || clean.marker().frozen ? null : 'local'
    },
    window: {
      openProfile: (id) => homeWindow().showWorkspace(id),
      profile: () => homeWindow().workspace(),
      leave: () => homeWindow().leave(),
      // Nothing waits for a Cloud that wakes.
      showCloud: () => void homeWindow().show('cloud'),
    },
    async showLocal() {
      const state = places.current()
      if (state.activeId !== LOCAL_ID) places.persistEnvironments(withActive(state, LOCAL_ID))
      if (!mainWindow.current()) mainWindow.create({ deferNavigation: true })
      await mainWindow.navigate(mainWindow.ownPage())
    },
    async showServer() {
      const server = ownHome().home()
      if (!server) return undefined
      if (await knownServers.isStranger(server.origin)) return false
      homeWindow().cancel()
      homePlaces.remember({ server: server.id })
      places.persistEnvironments(withActive(places.current(), server.id))
      return mainWindow.navigate(server.origin)
    },
    // Not while the page of another place is about to load.
    onLocal: () => !activeRemote(places.current()) && showsThisComputer(mainWindow.current()),
    busy,
    trash: shell.desk.trash,
    reserved: () => t(process.platform === 'darwin' ? 'rail.thisMac' : 'rail.thisPc'),
    whileAway: () => t('native.places.whileAway'),
    allowed,
    remember: (place) => homePlaces.remember(place ?? undefined),
    changed: tell.circlesChanged,
    log,
  })
  /** Who quits during a switch has left too, and hears of no failure. */
  const orQuitting = (stale: Stale) => () => stale() || launch.quitting
  const listed = switcherWorkspaces({
    profiles,
    swapsSettled: clean.settled,
    onThisComputer: () => places.current().activeId === LOCAL_ID,
    ask: (id, open) => clicks.ask(id, (stale) => open(orQuitting(stale))),
  })

  return {
    /** As the menus of places list them. */
    listed,
    /** As the rail lists and changes them. */
    profiles,
    openNow: (id: string, stale: Stale) => listed.openNow(id, orQuitting(stale)),
    /** As going to a place sees them. */
    own: {
      ...profiles,
      active: clean.active,
      profile: clean.profile,
      settled: clean.settled,
      async besideHome(stale: Stale) {
        const opened = await profiles.open(clean.profile() ?? profiles.standIn(), orQuitting(stale))
        if (opened === false) throw new Error(t('native.places.profileFailed'))
      },
      async computer(stale: Stale) {
        const isBack = await profiles.computer(orQuitting(stale))
        if (isBack === false) void errorBox(t('native.dialog.switchEnv.title'), t('native.dialog.switchEnv.body'))
        return isBack
      },
    },
    clean,
    /** For whoever moves the window: only the server goes from one to another. */
    behindWindow: {
      ...clean,
      folder: folders.dir,
      open: (id: string) => clean.open(id, { windowStays: true }),
    },
    name: profiles.name,
    last: createLastWorkspace({ homePlaces, places, profiles, defaultDir }),
  }
}
