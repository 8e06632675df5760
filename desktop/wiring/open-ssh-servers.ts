import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { jsonFile } from '../ground/json-file.ts'
import { type EnvironmentEntry, isRemote, LOCAL_ID } from '../ground/saved-places/environments.ts'
import { runSteps, type Step } from '../ground/steps.ts'
import { serverAt, withSsh } from '../places/environments/edits.ts'
import { controlFolder } from '../places/ssh-servers/control-folder.ts'
import { launchFallbackFile } from '../places/ssh-servers/launch-fallback.ts'
import { createLeftTunnels } from '../places/ssh-servers/left-tunnels.ts'
import { freeLoopbackPort } from '../places/ssh-servers/set-up/free-port.ts'
import { createServerInstall } from '../places/ssh-servers/set-up/server-install.ts'
import { createSshClient } from '../places/ssh-servers/ssh-client.ts'
import { createSshLaunch } from '../places/ssh-servers/ssh-launch.ts'
import { createSshTunnels, type TunnelsView } from '../places/ssh-servers/ssh-tunnels.ts'
import { straightFetch } from '../places/ssh-servers/straight-fetch.ts'
import { createTunnelEnds } from '../places/ssh-servers/tunnel-end.ts'
import { showsThisComputer, tellThisComputer } from '../places/switching/shown-page.ts'
import { endLeftProgram } from '../this-computer/left-program.ts'
import { DESKTOP_PORTS } from '../this-computer/server-child/local-server.ts'
import type { Everywhere } from './everywhere.ts'

export interface SshServersNeeds extends Everywhere {
  /** The person set this server up at a saved place, whoever answered there before. */
  readonly letIn: (id: string, environmentId: string) => void
  /** A server was set up or updated. */
  readonly serverChanged: (id: string) => void
}

/** Makes the tunnels, and what takes a new window through them. */
export async function openSshServers({
  shell: { life, desk, servePort },
  path,
  places,
  cookieRequests,
  localServer,
  mainWindow,
  switching,
  letIn,
  serverChanged,
  words,
  tell,
  log,
}: SshServersNeeds) {
  const dir = path('ssh-servers')
  const file = (name: string) => jsonFile(join(dir, name))
  const left = createLeftTunnels({ file: file('tunnels.json'), end: endLeftProgram, log })
  await left.end()

  const home = life.folder('home')
  const client = createSshClient({ dir, home })
  const tunnels = createSshTunnels({
    client,
    openEnd: createTunnelEnds({ folder: () => controlFolder({ home }) ?? dir, servePort }),
    fetch: straightFetch,
    onChange: (view) => runSteps(afterChange, log, view),
    started: left.note,
    log,
  })
  const launch = createSshLaunch({
    tunnels,
    entries: () => places.current().environments,
    activeId: () => places.current().activeId,
    showingLocal: () => showsThisComputer(mainWindow.current()),
    switchTo: (id) =>
      id === LOCAL_ID
        ? switching.toThisComputer()
        : switching.clicks.ask(id, (stale) => switching.ways.place(id, stale)),
    desk,
    parent: mainWindow.current,
    words,
    store: launchFallbackFile(file('launch-fallback.json')),
    log,
  })
  const afterChange: readonly Step<[TunnelsView]>[] = [
    { name: 'page', run: (view) => tellThisComputer(mainWindow.current(), 'server-install:tunnels', view) },
    { name: 'first window', run: launch.tunnelsChanged },
    { name: 'areas', run: tell.tunnelsChanged },
  ]

  const install = createServerInstall({
    client,
    tunnels,
    environments: () => places.current().environments,
    save({ environmentId, ...entry }) {
      places.persistEnvironments(withSsh(places.current(), entry, randomUUID))
      const saved = serverAt(places.current(), entry.origin)
      if (!saved) throw new Error('the place could not be saved')
      letIn(saved.id, environmentId)
      return saved.id
    },
    fetch: straightFetch,
    sessionFetch: cookieRequests.fetch,
    version: life.facts.version,
    deviceLabel: deviceLabel(hostname()),
    freePort: () => freeLoopbackPort(takenPorts),
    ownEnvironmentId: switching.ownEnvironmentId,
    newId: randomUUID,
    onChange(view) {
      tellThisComputer(mainWindow.current(), 'server-install:state', view)
      if (view.result) serverChanged(view.result.id)
    },
  })
  /** The server takes its port and the next. A place's own can look free while its way is closed. */
  const takenPorts = () => [
    ...[...DESKTOP_PORTS, localServer.server.port].flatMap((port) => [port, port + 1]),
    ...places.current().environments.flatMap((entry) => (isRemote(entry) && entry.ssh ? entry.ssh.localPort : [])),
    ...tunnels.ports(),
  ]

  return {
    client,
    tunnels,
    install,
    launch,
    sync(environments: readonly EnvironmentEntry[], shown: string | undefined) {
      tunnels.sync(environments)
      launch.placeChanged(shown)
      install.placesChanged()
    },
  }
}

/** As a server lists this computer. */
const deviceLabel = (host: string) => host.replace(/\.local$/i, '').slice(0, 60) || 'Zelk app'
