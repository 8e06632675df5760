import type { MainWindow } from '../../app/main-window/main-window.ts'
import type { Log } from '../../ground/log.ts'
import {
  activeRemote,
  isRemote,
  LOCAL_ID,
  type RemoteEntry,
  savedPlace,
} from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { withActive } from '../environments/edits.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { RememberedPlace } from '../start/home-places.ts'
import type { FolderSwitch, FolderSwitchAnswer } from './folder-switch.ts'
import type { HomeWindow, OwnWorkspaces, SavedServers } from './neighbours.ts'
import type { PlaceSwitch, Stale } from './place-switch.ts'
import { asksForCode, showsThisComputer } from './shown-page.ts'

const TUNNEL_WAIT_MS = 10_000

/** The place on screen before the person's clicks, and what the next launch would have opened then. */
export interface PlaceBefore {
  readonly id: string
  readonly opens: RememberedPlace | undefined
}

interface Needs {
  readonly places: SavedPlaces
  /** This computer's usual data folder. */
  readonly defaultDir: string
  readonly folders: FolderSwitch
  readonly clicks: Pick<PlaceSwitch<PlaceBefore>, 'ask' | 'idle' | 'replacing' | 'before'>
  readonly mainWindow: Pick<MainWindow, 'current' | 'navigate'>
  /** The address of this computer's own page. */
  readonly localPage: () => string
  readonly home: HomeWindow
  readonly workspaces: OwnWorkspaces
  readonly servers: SavedServers
  /** Whether the window is signed in at a Cloud. */
  readonly signedIn: (origin: string) => Promise<boolean>
  /** Keeps what the next launch opens. */
  readonly remember: (place: RememberedPlace | undefined) => void
  readonly log: Log
}

type Answer = FolderSwitchAnswer | undefined

/** Takes the main window to a place. What ends without an answer is on its way, there already, or overtaken. */
export function createSwitching(needs: Needs) {
  const { places, defaultDir, folders, clicks, mainWindow, home, workspaces, servers, remember, log } = needs

  return {
    goTo,
    openPlace,
    toThisComputer,
    goHome,
    opensAgain,
    /** The server on screen doesn't answer. A place that the person has chosen since goes first. */
    async comeBack() {
      await clicks.idle()
      if (isOnScreen(LOCAL_ID) && !home.standsIn() && !showsThisComputer(mainWindow.current())) await goHome()
    },
    /** The bots have just moved away. Whoever looks at another place, or is on the way to one, stays there. */
    async followBots() {
      // A click on this computer that comes now leads to them. One from before opens the copy that stayed here.
      await home.refresh()
      await clicks.idle()
      await (showsThisComputer(mainWindow.current()) ? home.resume() : home.look())
    },
  }

  /** The person chose a place in a menu or on a page. */
  async function goTo(id: string): Promise<Answer> {
    if (!savedPlace(places.current(), id)) return undefined
    return clicks.ask(id, (stale) => openPlace(id, stale))
  }

  /** The app's own way back, where the person has chosen no place. */
  async function goHome(): Promise<void> {
    if (!home.away()) return toThisComputer()
    await home.show(home.cloudOrigin() ? 'cloud' : undefined)
  }

  /** Back to this computer. A workspace of its own that runs is shown as it is: leaving it would wait for its work. */
  async function toThisComputer(): Promise<void> {
    await clicks.ask(LOCAL_ID, async (stale) => {
      workspaces.cancel()
      await workspaces.settled()
      const workspace = workspaces.profile()
      if (workspace && !home.away() && !stale()) return workspaces.open(workspace, stale)
      const answer = await toFolder(LOCAL_ID, stale)
      // Where the usual folder can't open, the one that the server runs on is still there.
      const running = places.current().environments.find((entry) => !isRemote(entry) && folders.runsOn(entry.dataDir))
      if (answer?.ok === false && running && !stale()) await show(running.id)
      return undefined
    })
  }

  /** The work of one click on a place. */
  async function openPlace(id: string, stale: Stale): Promise<Answer> {
    // A second click on this computer opens it at once, which takes knowing that the first still waits.
    if (id !== LOCAL_ID || workspaces.settling()?.id !== null) workspaces.cancel()
    const entry = places.current().environments.find((saved) => saved.id === id)
    if (!isRemote(entry)) return toFolder(id, stale)
    await toServer(entry, stale)
    return undefined
  }

  /** This computer, with its usual folder or a saved one. */
  async function toFolder(id: string, stale: Stale): Promise<Answer> {
    // Only then is it known where the server stands.
    if (id === LOCAL_ID) await workspaces.settled()
    await folders.settled()
    if (stale()) return undefined
    if (id === LOCAL_ID && home.away()) {
      await besideHome(stale)
      return undefined
    }
    const workspace = id === LOCAL_ID && workspaces.profile()
    if (workspace) {
      const opened = await (workspaces.mode() === 'server'
        ? workspaces.open(workspace, stale)
        : workspaces.computer(stale))
      // A removal can have moved the server already, behind the page of another place.
      if (opened && !stale() && !isOnScreen(id)) await show(id)
      return undefined
    }

    const dir = folderOf(id)
    if (!dir) return undefined
    const isThere = folders.runsOn(dir)
    if (isThere && isOnScreen(id) && showsThisComputer(mainWindow.current())) return stay(id)
    remember(undefined)
    home.cancel()
    if (!isThere) return folders.switchLocalEnvironmentTo(dir, id)
    await show(id)
    return undefined
  }

  /** Bots that moved away left only their copy on this computer, which is no place to be in. */
  async function besideHome(stale: Stale) {
    if (workspaces.mode() !== null) return workspaces.besideHome(stale)
    remember(undefined)
    home.cancel()
    return home.show()
  }

  function folderOf(id: string): string | undefined {
    if (id === LOCAL_ID) return workspaces.active() ? folders.dir() : defaultDir
    const place = savedPlace(places.current(), id)
    return place && 'dataDir' in place ? place.dataDir : undefined
  }

  async function toServer(entry: RemoteEntry, stale: Stale) {
    const { id, name, origin, team, cloud, ssh } = entry
    if (isOnScreen(id)) {
      // A site within its page can have that ask for a code, though the window is signed in.
      const asksInVain = asksForCode(mainWindow.current(), origin) && (await needs.signedIn(origin))
      if (!asksInVain) return stay(id, opensAgain(entry))
      if (stale()) return
    }
    if (team) return home.show({ team: team.id, name, origin })
    if (cloud) return home.show({ cloud: cloud.id, name, origin })
    remember(undefined)
    if (origin === home.cloudOrigin()) return home.show('cloud')
    home.cancel()
    // While the account can't be asked, only its place still says so.
    if ((entry.home || home.isMyCloud(origin)) && !(await opensAsServer(origin, stale))) return
    if (ssh) await servers.tunnelReady(id, TUNNEL_WAIT_MS)
    if (stale()) return
    if (isHandSaved(entry) && !(await servers.opens(entry, stale))) return
    if (stale()) return
    await show(id)
    if (!stale()) remember(opensAgain(entry))
  }

  /** What the next launch has to know to open a place; nothing for one that it finds by itself. */
  function opensAgain(entry: RemoteEntry): RememberedPlace | undefined {
    const { id, team, cloud } = entry
    if (team) return { team: team.id }
    if (cloud) return { cloud: cloud.id }
    return isHandSaved(entry) && home.away() ? { server: id } : undefined
  }

  /** Opens My Cloud. True when that failed although the window is signed in there: its page may open all the same. */
  async function opensAsServer(origin: string, stale: Stale): Promise<boolean> {
    try {
      await home.openCloud()
      return false
    } catch (error) {
      log(`cloud home: could not connect from the Server menu (${reasonOf(error)})`)
    }
    if (await needs.signedIn(origin)) return true
    if (!stale()) await home.openCloudSettings()
    return false
  }

  function isOnScreen(id: string) {
    return places.current().activeId === id && !home.asking()
  }

  /** A click back to the place on screen undoes those that it replaced, but for one that had just brought it there. */
  function stay(id: string, opens?: RememberedPlace): undefined {
    if (!clicks.replacing()) return
    home.stay()
    const before = clicks.before()
    remember(before?.id === id ? before.opens : opens)
  }

  async function show(id: string) {
    const next = withActive(places.current(), id)
    if (next.activeId !== id) return // It was forgotten meanwhile.
    // The way back from a page that is gone needs no disk.
    if (!isOnScreen(id)) places.persistEnvironments(next)
    await mainWindow.navigate(activeRemote(next)?.origin ?? needs.localPage())
  }
}
export type Switching = ReturnType<typeof createSwitching>
