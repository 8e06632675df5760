import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Shell } from '../../platform/shell.ts'
import { createAppWindows } from '../app/launch/app-windows.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import { acquireDataDirLeaseFor, createHeldLease, desktopDataDir } from '../app/launch/data-folders.ts'
import { createLaunchState } from '../app/launch/launch-state.ts'
import { createFreeFromOther } from '../app/launch/other-computer.ts'
import { createDesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { createDesktopText } from '../app/preferences/desktop-text.ts'
import { cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import { calmFile } from '../ground/calm-file.ts'
import { createCookieRequests } from '../ground/cookie-requests.ts'
import { withToldErrors } from '../ground/full-disk.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Step } from '../ground/steps.ts'
import { createEnvironmentsFile } from '../places/environments/environments-file.ts'
import { createSavedPlaces } from '../places/environments/saved-places.ts'
import { createKnownServers } from '../places/servers/known-servers.ts'
import { createServerKeys, serverKeysFile } from '../places/servers/server-keys.ts'
import { createLocalServer } from '../this-computer/server-child/local-server.ts'

export type Ground = ReturnType<typeof wireGround>

/** What nearly every area needs: the facts of this launch, the person's choices and words, and what is held here. */
export function wireGround({
  shell,
  launching: { log, logPath },
  env,
  placesChanged,
}: {
  shell: Shell
  launching: Launching
  env: NodeJS.ProcessEnv
  /** What follows each change of the saved places, in order. */
  placesChanged: readonly Step[]
}) {
  const { life, desk, windows, pictures, profiles } = shell
  const file = (name: string) => join(life.folder('data'), name)
  const preferences = createDesktopPrefs(calmFile(jsonFile(file('desktop-prefs.json'))))
  const words = createDesktopText(life, preferences)
  const { t } = words
  const defaultDir = desktopDataDir(env)
  const { fetch } = profiles.get()
  const requests = createCookieRequests(fetch)
  const knownServers = createKnownServers({
    file: jsonFile(file('known-servers.json')),
    keys: createServerKeys({ file: serverKeysFile(life.folder('data')), log }),
    fetch,
    cookieFetch: requests.fetch,
    isTaken: profiles.isTaken,
    log,
  })

  return {
    shell: { ...shell, hub: withToldErrors(shell.hub, t) },
    env,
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
    knownServers,
    appWindows: createAppWindows(windows),
    places: createSavedPlaces({
      file: createEnvironmentsFile({ path: file(cloudTarget(env).environments), log }),
      homeFolder: life.folder('home'),
      afterChange: placesChanged,
      log,
    }),
    /** This computer's usual data folder. */
    defaultDir,
    freeFromOther: createFreeFromOther({ desk, defaultDir, t }),
    lease: createHeldLease({
      acquire: acquireDataDirLeaseFor({ defaultDir, t, log }),
      defaultDir,
      legacyDir: join(life.folder('home'), '.ferrowyndle'),
      log,
    }),
    server: createLocalServer({ packaged: life.facts.packaged }),
  }
}
