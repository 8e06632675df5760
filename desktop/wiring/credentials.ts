import type { Child } from '../../platform/children.ts'
import type { Shell } from '../../platform/shell.ts'
import { createBootHeadStart } from '../app/launch/head-start.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import type { Log } from '../ground/log.ts'
import { runSteps } from '../ground/steps.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import { resolveCompanionControlPlaneURL } from '../phone/account/control-plane-origin.ts'
import type { LaunchTimes } from '../presence/telemetry/launch-times.ts'
import { createBoatSignInStore } from '../this-computer/credentials/boat-sign-in-store.ts'
import { createCredentialDocument } from '../this-computer/credentials/credential-document.ts'
import { credentialEnvironment } from '../this-computer/credentials/credential-environment.ts'
import { createWorkspaceCredentialSave } from '../this-computer/credentials/credential-saves.ts'
import { installCredentialStoreIpc } from '../this-computer/credentials/credential-store-reset.ts'
import { phonePushAccessMessage } from '../this-computer/credentials/phone-push-access.ts'
import {
  ensurePhoneSecretKey,
  phoneSecretKeyMessage,
  readPhoneSecretKey,
} from '../this-computer/credentials/phone-secret-key.ts'
import { createPhoneSecretReceiver } from '../this-computer/credentials/phone-secret-saves.ts'
import { createSecureCredentialStore } from '../this-computer/credentials/secure-credential-store.ts'
import { serveCredentialSaves } from '../this-computer/credentials/serve-credential-saves.ts'
import type { LocalServer } from '../this-computer/server-child/local-server.ts'
import { createServerFact } from '../this-computer/server-child/server-fact.ts'
import { createServerFetch } from '../this-computer/server-child/server-fetch.ts'
import { UTILITY_SERVER_STOP_TIMEOUT_MS } from '../this-computer/server-child/server-launcher.ts'

/** The person's keys: read early, opened in their turn, handed to the server and saved by pages. */
export function wireCredentials({
  shell,
  env,
  launch,
  times,
  server,
  defaultDir,
  relaunch,
  cameLate,
  connectedAppsKeyCleared,
  t,
  log,
}: {
  readonly shell: Shell
  readonly env: NodeJS.ProcessEnv
  readonly launch: LaunchState
  readonly times: LaunchTimes
  readonly server: LocalServer
  readonly defaultDir: string
  readonly relaunch: () => void
  /** The keyring opened only after the launch: a server that runs has no keys. */
  readonly cameLate: () => void
  readonly connectedAppsKeyCleared: () => void
  readonly t: NativeText
  readonly log: Log
}) {
  const { life, hub, windows, desk, secrets } = shell
  const { packaged } = life.facts
  const store = createSecureCredentialStore({ folder: life.folder('data'), secrets, log })
  const headStart = createBootHeadStart({ credentials: readKeys })
  const keys = createCredentialDocument({ store, packaged, defaultDir, changed: () => phonePushAccess.changed(), log })
  const { read, updateSecureCredentialDocument: update } = keys
  const save = createWorkspaceCredentialSave({
    packaged,
    server,
    toServer: createServerFetch({ server, packaged }),
    // While the saved keys are unread, the refusal needn't wait for the keyring.
    available: async () => store.unreadable() || store.available(),
    update,
    connectedAppsKeyCleared,
    t,
  })
  const phonePushAccess = createServerFact({
    about: 'phone push access',
    message: () => phonePushAccessMessage(read(), resolveCompanionControlPlaneURL({ packaged, env })),
    server: () => (server.ready ? server.proc : undefined),
    log,
  })
  const savePhoneKey = serveCredentialSaves({ hub, guard: localOnly, save })
  const phoneSecretKey = {
    name: 'phone credential key',
    run(child: Child) {
      const key = readPhoneSecretKey(read())
      if (key) child.post(phoneSecretKeyMessage(key))
    },
  }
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
    savePhoneKey,
    store,
    /** Begins the read, which waits on nothing. */
    startReading: headStart.start,
    /** Before any server starts, and with the data folder leased. */
    async open() {
      const found = await headStart.take('credentials')
      times.mark('keysRead')
      await keys.open(found)
      if (store.unreadable()) void takeLateKeys()
    },
    /** What is being written still gets into the file. A save waits for the server, so it has as long as that to end. */
    stop: { name: 'saved keys', run: keys.settled, limitMs: UTILITY_SERVER_STOP_TIMEOUT_MS },
    environment: credentialEnvironment({ read, unreadable: store.unreadable, packaged }),
    receivers: [createBoatSignInStore({ packaged, read, update, log }), createPhoneSecretReceiver({ save, log })],
    /** What each new server of this computer hears. */
    greetings: [phoneSecretKey],
    serverStarted: phonePushAccess.serverStarted,
    /** The half of a key to which phones may seal secrets now: the server has the other one. */
    async phoneSecretKey() {
      if (!packaged || !(await ensurePhoneSecretKey({ read, update, log }))) return undefined
      const { proc } = server
      if (proc) runSteps([phoneSecretKey], log, proc)
      return proc && readPhoneSecretKey(read())?.publicKey
    },
  }

  function readKeys() {
    const end = times.begin('keychain')
    return store.loadSecureCredentials().finally(end)
  }

  async function takeLateKeys() {
    const late = await store.readLate()
    if (!late) return
    keys.openLate(late)
    log('the saved keys could be read after all; the server starts anew with them once it rests')
    cameLate()
  }
}
