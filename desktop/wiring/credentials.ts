import type { Shell } from '../../platform/shell.ts'
import { createBoatSignInStore } from '../credentials/boat-sign-in-store.ts'
import { createCredentialDocument } from '../credentials/credential-document.ts'
import { credentialEnvironment } from '../credentials/credential-environment.ts'
import { createWorkspaceCredentialSave } from '../credentials/credential-saves.ts'
import { installCredentialStoreIpc } from '../credentials/credential-store-reset.ts'
import { createSecureCredentialStore } from '../credentials/secure-credential-store.ts'
import { serveCredentialSaves } from '../credentials/serve-credential-saves.ts'
import { createBootHeadStart } from '../launch/head-start.ts'
import type { Log } from '../launch/launch-log.ts'
import type { LaunchState } from '../launch/launch-state.ts'
import { localOnly } from '../senders/local-origin.ts'
import type { LocalServer } from '../server-child/local-server.ts'
import { UTILITY_SERVER_STOP_TIMEOUT_MS } from '../server-child/server-launcher.ts'
import type { NativeText } from '../words/native-text.ts'

/** The person's keys: read early, opened in their turn, handed to the server and saved by pages. */
export function wireCredentials({
  shell,
  launch,
  server,
  defaultDir,
  relaunch,
  t,
  log,
}: {
  readonly shell: Shell
  readonly launch: LaunchState
  readonly server: LocalServer
  readonly defaultDir: string
  readonly relaunch: () => void
  readonly t: NativeText
  readonly log: Log
}) {
  const { life, hub, windows, desk, secrets } = shell
  const { packaged } = life.facts
  const store = createSecureCredentialStore({ folder: life.folder('data'), secrets, log })
  const headStart = createBootHeadStart({ credentials: store.loadSecureCredentials })
  const keys = createCredentialDocument({ store, packaged, defaultDir, changed() {}, log })
  const { read, updateSecureCredentialDocument: update } = keys
  const save = createWorkspaceCredentialSave({
    packaged,
    server,
    ownerToken: launch.ownerToken,
    available: store.available,
    update,
    connectedAppsKeyCleared() {},
    t,
  })
  serveCredentialSaves({ hub, guard: localOnly, setPhoneSaver() {}, save })
  installCredentialStoreIpc({
    hub,
    guard: localOnly,
    windowFor: ({ page }) => windows.holding(page),
    store,
    desk,
    isQuitting: () => launch.quitting,
    relaunch,
    appName: 'Marlzelk',
    t,
    log,
  })

  return {
    read,
    update,
    save,
    /** Begins the read, which waits on nothing. */
    startReading: headStart.start,
    /** Before any server starts, and with the data folder leased. */
    open: async () => keys.open(await headStart.take('credentials')),
    /** What is being written still gets into the file. A save waits for the server, so it has as long as that to end. */
    stop: { name: 'saved keys', run: keys.settled, limitMs: UTILITY_SERVER_STOP_TIMEOUT_MS },
    environment: credentialEnvironment({ read, unreadable: store.unreadable, packaged }),
    receivers: [createBoatSignInStore({ packaged, read, update, log })],
  }
}
