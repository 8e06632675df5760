import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { late } from '../../platform/late.ts'
import type { OpenSocket } from '../../platform/profiles.ts'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { createAppWindows } from '../app/launch/app-windows.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import { acquireDataDirLeaseFor, createHeldLease, desktopDataDir } from '../app/launch/data-folders.ts'
import { createLaunchState } from '../app/launch/launch-state.ts'
import { createFreeFromOther } from '../app/launch/other-computer.ts'
import { createDesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { createDesktopText } from '../app/preferences/desktop-text.ts'
import { cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { calmFile } from '../ground/calm-file.ts'
import { createCookieRequests } from '../ground/cookie-requests.ts'
import { withToldErrors } from '../ground/full-disk.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Fetch } from '../ground/requests.ts'
import { isRemote } from '../ground/saved-places/environments.ts'
import type { PortalState } from '../organization/portal/portal-state.ts'
import type { DesktopCompanionAccess } from '../phone/remote-client/access.ts'
import { serverAt } from '../places/environments/edits.ts'
import { createEnvironmentsFile } from '../places/environments/environments-file.ts'
import { createSavedPlaces } from '../places/environments/saved-places.ts'
import { type Tunnels, wayTo } from '../places/places-together/way-to-server.ts'
import { createKnownServers } from '../places/servers/known-servers.ts'
import { createServerKeys, serverKeysFile } from '../places/servers/server-keys.ts'
import { createLaunchStages } from '../presence/telemetry/launch-stages.ts'
import type { LaunchTimes } from '../presence/telemetry/launch-times.ts'
import { createLocalServer } from '../this-computer/server-child/local-server.ts'
import { ownFolders } from '../this-computer/workspaces/own-folders.ts'

export type Ground = ReturnType<typeof wireGround>

/** What concerns many areas, said by the one that knows it first. `who-hears.ts` has those that hear it, in their order. */
export interface Tell {
  placesChanged(): void
  /** The person's bots live elsewhere now. */
  homeChanged(): void
  /** What the rail's circles are made from may have changed. */
  circlesChanged(): void
  accountChanged(state: CloudAccountState): void
  /** How this computer stands with the person's organization, also where nothing is new. */
  organizationChanged(state: PortalState): void
  /** This computer's server can be asked, also after each new start. */
  serverReady(): void
  /** It can't, until it is ready again. */
  serverGone(): void
  /** It runs on another workspace. */
  workspaceChanged(): void
  /** A main window was made, and loads nothing yet. */
  windowMade(window: AppWindow): void
  /** A page came to rest in it. */
  pageStopped(): void
  /** The way to a server behind SSH opened, broke off, or leads elsewhere. */
  tunnelsChanged(): void
}

/** What nearly every area needs: the facts of this launch, the person's choices and words, and what is held here. */
export function wireGround({
  shell,
  launching: { log, logPath },
  times,
  env,
  tell,
  tunnel,
}: {
  shell: Shell
  launching: Launching
  /** Where the time of this start goes. */
  times: LaunchTimes
  env: NodeJS.ProcessEnv
  tell: Tell
  tunnel: Tunnels
}) {
  const { life, desk, windows, pictures, profiles } = shell
  const path = (name: string) => join(life.folder('data'), name)
  const preferences = createDesktopPrefs(calmFile(jsonFile(path('desktop-prefs.json'))))
  const words = createDesktopText(life, preferences)
  const { t } = words
  const defaultDir = desktopDataDir(env)
  const { fetch, openSocket } = profiles.get()
  const requests = createCookieRequests(fetch)
  const places = createSavedPlaces({
    file: createEnvironmentsFile({ path: path(cloudTarget(env).environments), log }),
    homeFolder: life.folder('home'),
    afterChange: [{ name: 'areas', run: tell.placesChanged }],
    log,
  })
  function isCutOff(origin: string) {
    const place = serverAt(places.current(), origin)
    return place !== undefined && wayTo(place, tunnel) !== 'up'
  }
  /** Until the way to a server is open, any program of this computer may answer at its address. */
  function refuseCutOff(origin: string) {
    if (isCutOff(origin)) throw new TypeError('The way to this server is closed.')
  }
  const unlessCutOff =
    (send: Fetch): Fetch =>
    async (url, init) => {
      refuseCutOff(new URL(url).origin)
      return send(url, init)
    }
  const knownServers = createKnownServers({
    file: jsonFile(path('known-servers.json')),
    keys: createServerKeys({ file: serverKeysFile(life.folder('data')), log }),
    fetch: unlessCutOff(fetch),
    cookieFetch: unlessCutOff(requests.fetch),
    isTaken: profiles.isTaken,
    log,
  })
  const otherComputer = late<DesktopCompanionAccess>()
  const formerDir = join(life.folder('home'), '.ferrowyndle')
  const lease = createHeldLease({
    acquire: acquireDataDirLeaseFor({ defaultDir, t, log }),
    defaultDir,
    legacyDir: formerDir,
    log,
  })

  return {
    shell: { ...shell, hub: withToldErrors(shell.hub, t) },
    env,
    /** The file or folder of this name in the app's own data. */
    path,
    times,
    /** How far this launch has come. */
    stages: createLaunchStages(),
    /** The computer whose window this app is, if it is one. Known once the saved keys are read, and until the app ends. */
    otherComputer,
    isRemoteClient: () => otherComputer.get() !== undefined,
    tell,
    log,
    logPath,
    launch: createLaunchState(),
    preferences,
    words,
    t,
    icon: pictures.read(fileURLToPath(new URL('../app/resources/app-icon.png', import.meta.url))),
    errorBox: (message: string, detail: string) =>
      desk.ask({ kind: 'error', message, detail, buttons: [t('native.common.ok')] }),
    /** All that goes with the window's sign-in. None of it goes to a stranger at a server's address. */
    cookieRequests: { ...requests, fetch: knownServers.fetch },
    /** The same for a WebSocket. */
    openSocket: (async (url, headers) => {
      const { origin } = new URL(url.replace(/^ws/, 'http'))
      refuseCutOff(origin)
      await knownServers.meet(origin)
      return openSocket(url, headers)
    }) satisfies OpenSocket,
    knownServers,
    appWindows: createAppWindows(windows),
    places,
    tunnel,
    /** Whether the way to the server at this address is closed. */
    isCutOff,
    /** This computer's usual data folder. */
    defaultDir,
    /** The organization's packages, whichever folder the server runs on. */
    packagesDir: join(defaultDir, 'org-library'),
    freeFromOther: createFreeFromOther({ desk, defaultDir, t }),
    lease,
    /** What is never shared or lent. */
    ownFolders: () =>
      ownFolders({
        userData: life.folder('data'),
        dataDir: defaultDir,
        formerDir,
        running: lease.dir(),
        saved: places.current().environments.flatMap((place) => (isRemote(place) ? [] : place.dataDir)),
      }),
    server: createLocalServer({ packaged: life.facts.packaged }),
  }
}
