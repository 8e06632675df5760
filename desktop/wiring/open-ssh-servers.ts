import { join } from 'node:path'
import { jsonFile } from '../ground/json-file.ts'
import { type EnvironmentEntry, LOCAL_ID } from '../ground/saved-places/environments.ts'
import { runSteps, type Step } from '../ground/steps.ts'
import { launchFallbackFile } from '../places/ssh-servers/launch-fallback.ts'
import { createLeftTunnels } from '../places/ssh-servers/left-tunnels.ts'
import { createSshClient } from '../places/ssh-servers/ssh-client.ts'
import { createSshLaunch } from '../places/ssh-servers/ssh-launch.ts'
import { createSshTunnels, type TunnelsView } from '../places/ssh-servers/ssh-tunnels.ts'
import { straightFetch } from '../places/ssh-servers/straight-fetch.ts'
import { showsThisComputer, tellThisComputer } from '../places/switching/shown-page.ts'
import { endLeftProgram } from '../this-computer/left-program.ts'
import { addOwnListeners } from '../this-computer/server-child/own-listeners.ts'
import type { Everywhere } from './everywhere.ts'

export type SshServersNeeds = Everywhere
export type SshServers = Awaited<ReturnType<typeof openSshServers>>

/** Makes the tunnels, and what takes a new window through them. */
export async function openSshServers({
  shell: { life, desk },
  path,
  places,
  mainWindow,
  switching,
  words,
  tell,
  log,
}: SshServersNeeds) {
  const dir = path('ssh-servers')
  const file = (name: string) => jsonFile(join(dir, name))
  const left = createLeftTunnels({ file: file('tunnels.json'), end: endLeftProgram, log })
  await left.end()

  const client = createSshClient({ dir, home: life.folder('home') })
  const tunnels = createSshTunnels({
    client,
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
    { name: 'own listeners', run: () => addOwnListeners(tunnels.ports()) },
    { name: 'first window', run: launch.tunnelsChanged },
    { name: 'areas', run: tell.tunnelsChanged },
  ]

  return {
    client,
    tunnels,
    launch,
    sync(environments: readonly EnvironmentEntry[], shown: string | undefined) {
      tunnels.sync(environments)
      launch.placeChanged(shown)
    },
  }
}
