import * as v from 'valibot'
import type { Child } from '../../platform/children.ts'
import type { Shell } from '../../platform/shell.ts'
import type { HeldLease } from '../app/launch/data-folders.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { createSystemProxy } from '../app/native/system-proxy.ts'
import type { DesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import type { ConnectedApps } from '../cloud/connected-apps/connected-apps.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'
import { createOneUser } from '../ground/one-user.ts'
import { type Sending, send } from '../ground/requests.ts'
import { allowedOrigins } from '../ground/saved-places/environments.ts'
import { runSteps, type Step } from '../ground/steps.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import { createOrganizationRelay, type OrganizationMessage } from '../organization/portal/relay.ts'
import type { CuaConnection } from '../pages/capabilities/driver-connection.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import type { LaunchStages } from '../presence/telemetry/launch-stages.ts'
import type { LaunchTimes } from '../presence/telemetry/launch-times.ts'
import { installApprovalModeChannel } from '../this-computer/approval-trusted-mode/approval-mode-channel.ts'
import { createTrustedApprovalModeCoordinator } from '../this-computer/approval-trusted-mode/coordinator.ts'
import { ownerToken, postDesktopMutationToken } from '../this-computer/server-child/desktop-mutation-token.ts'
import { buildServerEnvironment, type EnvironmentShare } from '../this-computer/server-child/environment.ts'
import { createDesktopIncludedPages } from '../this-computer/server-child/included-pages.ts'
import { createDesktopIncludedX } from '../this-computer/server-child/included-x.ts'
import { createLinkCommandsFact } from '../this-computer/server-child/link-commands-fact.ts'
import { createLocalComputerGrant } from '../this-computer/server-child/local-computer-grant.ts'
import { isServing, type LocalServer } from '../this-computer/server-child/local-server.ts'
import { reportOwnListeners } from '../this-computer/server-child/own-listeners.ts'
import { createPageStorage } from '../this-computer/server-child/page-storage.ts'
import { createPrivateAsk } from '../this-computer/server-child/private-ask.ts'
import { createPrivatePort, type PrivateReceiver } from '../this-computer/server-child/private-port.ts'
import { createQuietRestart } from '../this-computer/server-child/quiet-restart.ts'
import { serverChildLaunch } from '../this-computer/server-child/server-child-entry.ts'
import { createServerFetch } from '../this-computer/server-child/server-fetch.ts'
import { createServerLauncher } from '../this-computer/server-child/server-launcher.ts'
import { installServerSessions, targetsServer } from '../this-computer/server-child/server-session.ts'
import { createServerSupervisor } from '../this-computer/server-child/server-supervisor.ts'
import { createSilentServer } from '../this-computer/server-child/silent-server.ts'
import type { Ground, Tell } from './ground.ts'

const work = v.object({ busy: v.nullish(v.string()) })

interface Needs {
  readonly shell: Shell
  readonly path: Ground['path']
  readonly server: LocalServer
  readonly credentials: {
    readonly environment: EnvironmentShare
    readonly receivers: readonly PrivateReceiver[]
    readonly greetings: readonly Step<[Child]>[]
    readonly serverStarted: () => void
  }
  readonly connectedApps: ConnectedApps
  readonly launch: LaunchState
  readonly times: LaunchTimes
  readonly stages: LaunchStages
  readonly lease: HeldLease
  readonly preferences: DesktopPrefs
  readonly places: Pick<SavedPlaces, 'current'>
  /** The bots' browsers, which the server has shown in the app's window. */
  readonly viewers: () => PrivateReceiver & { attach(child: Child): void }
  /** Hears where the person's other computers can open the server. */
  readonly phone: () => PrivateReceiver
  /** Hears what became of the organization's packages. */
  readonly organization: () => PrivateReceiver
  readonly packagesDir: string
  /** Knows what the person's sign-in includes. */
  readonly account: () => CloudAccountClient | undefined
  readonly computerDriver: () => CuaConnection | undefined
  /** Whether this computer never gives up on its server. */
  readonly isAlwaysOn: () => boolean
  readonly errorBox: (title: string, body: string) => Promise<unknown>
  readonly tell: Pick<Tell, 'serverReady' | 'serverGone'>
  readonly t: NativeText
  readonly log: Log
  readonly logPath: string
}

/** The local server's parts, tied to each other and to the launch. */
export function wireLocalServer(needs: Needs) {
  const { shell, server, credentials, connectedApps, launch, lease, preferences, places } = needs
  const { account, viewers, errorBox, tell, t, log, logPath } = needs
  const { packaged, version } = shell.life.facts
  const resources = shell.life.folder('resources')
  const userData = shell.life.folder('data')
  const toServer = createServerFetch({ server, packaged, unanswered: () => endSilentServer() })
  const proxy = createSystemProxy()
  const proxyKnown = proxy.refresh()

  const postTokens = {
    name: 'owner tokens',
    run: (child: Child) => postDesktopMutationToken(child, launch.companionToken, log),
  }

  const readyChild = () => (server.ready ? server.proc : undefined)
  /** What only the desktop knows of the person's sign-in and of this computer. Later areas tell these of each change. */
  const facts = {
    includedX: createDesktopIncludedX({ account, server: readyChild, log }),
    includedPages: createDesktopIncludedPages({ account, server: readyChild, log }),
    linkCommands: createLinkCommandsFact({ server: readyChild, log }),
    localComputer: createLocalComputerGrant({ connection: needs.computerDriver, log }),
  }
  const grantComputer = {
    name: 'local computer',
    run: (child: Child) => facts.localComputer.attach(child, supervisor.isCurrent),
  }

  /** Areas that hear the server's private messages, in the order in which they are asked. */
  const approvals = createTrustedApprovalModeCoordinator({ t })
  const organization = createOrganizationRelay()
  const secrets = createPrivateAsk()
  const browsers = {
    name: 'browser panes',
    receive: (child: Child, message: unknown) => viewers().receive(child, message),
    run: (child: Child) => viewers().attach(child),
  }
  const packages: PrivateReceiver = {
    name: 'organization’s packages',
    receive: (child, message) => needs.organization().receive(child, message),
  }
  const tailnetShare: PrivateReceiver = {
    name: 'tailnet share',
    receive: (child, message) => needs.phone().receive(child, message),
  }
  const receivers: PrivateReceiver[] = [
    ...[browsers, approvals, organization, packages],
    ...credentials.receivers,
    ...[secrets, tailnetShare],
  ]
  installApprovalModeChannel({ hub: shell.hub, packaged, readyServer: readyChild, request: approvals.request })

  const shares: EnvironmentShare[] = [
    { name: 'system proxy', give: proxy.latest },
    { name: 'lease', give: () => lease.environment() },
    {
      name: 'launch',
      give: () => ({
        KIV_DESKTOP_PARENT: '1',
        KIV_DESKTOP_LAUNCH_ID: launch.id,
        KIV_APP_VERSION: version,
        KIV_USER_DATA: userData,
        KIV_HOST_LOCALE: shell.life.locale(),
      }),
    },
    { name: 'usage data', give: () => (preferences.analytics() === false ? { KIV_USAGE_DATA_OPTED_OUT: '1' } : {}) },
    {
      name: 'folders',
      give: ({ dataDir }) => ({
        KIV_DATA_DIR: dataDir,
        KIV_STATIC_DIR: `${resources}/ui`,
        KIV_RESOURCES_PATH: resources,
        KIV_SKILLS_DIR: `${resources}/skills`,
        KIV_EVOLVABLE_DIR: `${resources}/evolvable`,
        KIV_ORG_LIBRARY: needs.packagesDir,
      }),
    },
    { name: 'port', give: ({ port }) => ({ KIV_PORT: String(port) }) },
    credentials.environment,
    {
      // These reach the server over its private port or from this app alone, never from the shell it was started in.
      name: 'never inherited',
      give: () => ({
        KIV_BROWSER_CONNECTION: undefined,
        ...(packaged && { KIV_TEST_COOKIE_KEY: undefined }),
      }),
    },
    connectedApps.environment,
  ]

  const supervisor = createServerSupervisor({
    restart: () => launcher.startServerAgain(),
    portsTaken: () => server.conflictOnly,
    keepTrying: needs.isAlwaysOn,
    stop: (child) => launcher.stopUtilityServer(child),
    onReady(child) {
      Object.assign(server, { proc: child, ready: true, conflictOnly: false })
      log(`server ready pid=${child.pid} port=${server.port}`)
      runSteps(readySteps, log, child)
    },
    onUnavailable() {
      Object.assign(server, { proc: undefined, ready: false })
      tell.serverGone()
    },
    onExhausted() {
      log('server recovery paused after repeated failures; quit and reopen to retry')
      void errorBox(t('native.dialog.serverStopped.title'), t('native.dialog.serverStopped.body', { log: logPath }))
    },
    log,
  })

  const readySteps: Step<[Child]>[] = [
    { name: 'system proxy', run: () => void proxy.refresh() },
    { name: 'X research', run: facts.includedX.serverStarted },
    { name: 'pages', run: facts.includedPages.serverStarted },
    { name: 'connected apps', run: connectedApps.tellServer },
    { name: 'link commands', run: facts.linkCommands.serverStarted },
    { name: 'closed phones', run: credentials.serverStarted },
    { name: 'own listeners', run: (child) => reportOwnListeners(child) },
    { name: 'areas', run: tell.serverReady },
  ]

  let whyFailed: string | undefined
  const launcher = createServerLauncher({
    server,
    startChild: shell.startChild,
    keepPort: shell.keepPort,
    watch: supervisor.watch,
    isCurrent: supervisor.isCurrent,
    ready: supervisor.ready,
    isQuitting: () => launch.quitting,
    entry: () => serverChildLaunch({ resourcesPath: resources, userData }),
    environment: ({ compileCacheDir, ...start }) => {
      const cache = { name: 'compile cache', give: () => ({ KIV_SERVER_COMPILE_CACHE: compileCacheDir ?? undefined }) }
      return buildServerEnvironment(process.env, [...shares, cache], start)
    },
    dataDir: lease.dir,
    receive: createPrivatePort({ receivers, log }),
    atSpawn: [postTokens, grantComputer, browsers, ...credentials.greetings],
    atHealthReady: [postTokens, grantComputer, ...credentials.greetings],
    atExit: [
      { name: 'approval changes', run: approvals.rejectProcess },
      { name: 'organization', run: organization.rejectProcess },
    ],
    mark: needs.times.mark,
    analytics: {
      stage: needs.stages.reached,
      serverFailed(reason) {
        whyFailed = reason
      },
    },
    proxyKnown: () => proxyKnown,
    log,
  })

  const endSilentServer = createSilentServer({
    server: readyChild,
    port: () => server.port,
    end: (child) => launcher.endServer(child),
    log,
  })
  shell.profiles.get().onUnanswered((url) => void (targetsServer(url, server.port) && endSilentServer()))

  /** Asks the server as its owner. */
  const request = (path: string, init: Partial<Sending> = {}): Promise<Response> =>
    send(`http://127.0.0.1:${server.port}${path}`, { fetch: toServer, ...init })
  /** What the running server works on. */
  async function busy() {
    const answer = await request('/api/move/freeze', { signal: AbortSignal.timeout(5_000) })
    const { busy } = v.parse(work, await answer.json())
    return typeof busy === 'string' ? { name: busy } : null
  }

  const pageStorage = createPageStorage({
    file: jsonFile(needs.path('page-storage.json')),
    profile: () => shell.profiles.get(),
    isPlace: (origin) => allowedOrigins(places.current(), '').has(origin),
    log,
  })

  async function start(): Promise<boolean> {
    const isReady = await launcher.startServerPackaged()
    if (!isReady && !launch.quitting) needs.stages.reached('server_failed', { reason: whyFailed })
    return isReady
  }

  return {
    server,
    supervisor,
    launcher,
    facts,
    request,
    /** The server keeps one backup at a time for whoever makes or brings one. */
    archive: createOneUser(),
    busy,
    /** Gives it what a running server can't be given. */
    restartQuietly: createQuietRestart({
      child: supervisor.child,
      busy,
      replace: supervisor.replace,
      isQuitting: () => launch.quitting,
    }),
    start,
    async stop() {
      if (await supervisor.shutdown()) return
      log('server child did not stop before desktop exit; retaining the data-directory lease')
    },
    /** The window's session acts as the owner of the app's own server, while that serves. */
    installSessions: () =>
      installServerSessions({
        profiles: shell.profiles,
        serverPort: () => server.port,
        isServing: () => isServing(server),
        ownerToken: () => server.relayToken ?? (server.proc && ownerToken(server.proc)),
      }),
    /** What its pages kept at an earlier port comes along. */
    async bringPageStorage() {
      if (packaged && server.ready) await pageStorage.moveTo(`http://127.0.0.1:${server.port}`)
    },
    /** Tells the server what the organization gives and asks. */
    tellOfOrganization: (what: OrganizationMessage, value: object | null) =>
      organization.send(readyChild(), what, value),
    /** Asks the server for a secret that only it holds. Nothing of the answer may be kept or logged. */
    secret: (what: Parameters<typeof secrets.request>[1]) => secrets.request(readyChild(), what),
  }
}
