import * as v from 'valibot'
import type { Shell } from '../../platform/shell.ts'
import type { Log } from '../launch/launch-log.ts'
import { LOCAL_ID } from '../places/environments/environments.ts'
import type { FolderSwitch } from '../places/folder-switch.ts'
import type { HomePlaces, RememberedPlace } from '../places/home-places.ts'
import type { SavedPlaces } from '../places/saved-places.ts'
import type { PlaceSwitch } from '../places/switching/place-switch.ts'
import { showsThisComputer } from '../places/switching/shown-page.ts'
import type { PageClasses } from '../senders/page-classes.ts'
import type { NativeText } from '../words/native-text.ts'
import { createCleanWorkspace } from '../workspaces/clean-workspace.ts'
import { createLastWorkspace } from '../workspaces/last-workspace.ts'
import { createLocalProfiles } from '../workspaces/local-profiles.ts'
import { createProfileRegistry } from '../workspaces/profile-registry.ts'
import { switcherWorkspaces } from '../workspaces/switcher-workspaces.ts'
import { installWorkspaceChannels } from '../workspaces/workspace-channels.ts'
import type { wireMainWindow } from './main-window.ts'

const work = v.object({ busy: v.nullish(v.string()) })

/** This computer's own workspaces. Its usual folder is the person's home until a Cloud or a server can be. */
export function wireWorkspaces({
  shell,
  places,
  homePlaces,
  defaultDir,
  folders,
  clicks,
  mainWindow,
  request,
  senders,
  t,
  log,
}: {
  shell: Shell
  places: SavedPlaces
  homePlaces: HomePlaces
  defaultDir: string
  folders: FolderSwitch
  clicks: PlaceSwitch<RememberedPlace>
  mainWindow: Pick<ReturnType<typeof wireMainWindow>, 'current' | 'create' | 'navigate' | 'ownPage'>
  request: (path: string, init: RequestInit) => Promise<Response>
  senders: PageClasses
  t: NativeText
  log: Log
}) {
  const { packaged } = shell.life.facts
  const dataDir = () => defaultDir
  const clean = createCleanWorkspace({
    dataDir,
    running: folders.dir,
    swap: (dir, how) => folders.switchLocalEnvironmentTo(dir, LOCAL_ID, { quiet: true, ...how }),
    switchSettled: folders.settled,
    allowed: () => packaged,
    turn: clicks.turn,
    afterSwap: [],
    t,
    log,
  })
  const profiles = createLocalProfiles({
    registry: createProfileRegistry({ dataDir }),
    clean,
    dataDir,
    home: () => (clean.marker().frozen ? null : 'local'),
    window: { openProfile: async () => false, profile: () => undefined, showCloud: async () => {} },
    async showLocal() {
      if (places.current().activeId !== LOCAL_ID) places.stayHere()
      if (!mainWindow.current()) mainWindow.create({ deferNavigation: true })
      await mainWindow.navigate(mainWindow.ownPage())
    },
    showServer: async () => undefined,
    onLocal: () => showsThisComputer(mainWindow.current()),
    async busy() {
      const answer = await request('/api/move/freeze', { signal: AbortSignal.timeout(5_000) })
      const { busy } = v.parse(work, await answer.json())
      return typeof busy === 'string' ? { name: busy } : null
    },
    trash: shell.desk.trash,
    reserved: () => t(process.platform === 'darwin' ? 'rail.thisMac' : 'rail.thisPc'),
    allowed: () => packaged,
    remember: (place) => homePlaces.remember(place ?? undefined),
    changed() {},
    log,
  })
  const listed = switcherWorkspaces({
    profiles,
    swapsSettled: clean.settled,
    onThisComputer: () => places.current().activeId === LOCAL_ID,
    ask: clicks.ask,
  })
  installWorkspaceChannels({ hub: shell.hub, guard: senders.localWorkspaceOnly, profiles, open: listed.open, t })

  return {
    /** As the menus of places list them. */
    listed,
    /** As going to a place sees them. */
    own: { ...profiles, active: clean.active, profile: clean.profile, settled: clean.settled },
    clean,
    name: profiles.name,
    last: createLastWorkspace({ homePlaces, places, profiles, defaultDir }),
  }
}
