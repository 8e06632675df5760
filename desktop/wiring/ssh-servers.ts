import type { AppWindow } from '../../platform/windows.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { reasonOf } from '../ground/steps.ts'
import { answerArea } from '../pages/senders/channel-rows.ts'
import type { TunnelState } from '../places/places-together/way-to-server.ts'
import { holdPageWhileCutOff } from '../places/ssh-servers/cut-off-page.ts'
import { readInput } from '../places/ssh-servers/set-up/install-input.ts'
import type { SshServersNeeds } from './open-ssh-servers.ts'

/** The person's servers that only SSH reaches. Whoever has none never loads any of it. */
export function wireSshServers(needs: SshServersNeeds) {
  const { shell, places, mainWindow, senders, switching, launch, isCutOff, log } = needs
  const { open, opened } = onFirstUse(async () => {
    const { openSshServers } = await import('./open-ssh-servers.ts')
    return openSshServers(needs)
  })

  /** The tunnels follow the saved places. At the launch, nobody has chosen one yet. */
  function follow(shown: () => string | undefined) {
    if (!opened() && !places.current().environments.some(isBehindSsh)) return
    open()
      // What began now would outlive the app.
      .then(({ sync }) => launch.quitting || sync(places.current().environments, shown()))
      .catch((error) => log(`ssh servers: ${reasonOf(error)}`))
  }

  answerArea(shell.hub, {
    guard: senders.localWorkspaceOnly,
    open,
    answers: {
      'server-install:hosts': ({ client }) => client.hosts(),
      'server-install:state': ({ install }) => install.view(),
      'server-install:start': ({ install }, input) => install.start(readInput(input)),
      'server-install:cancel': ({ install }) => install.cancel(),
      async 'server-install:uninstall'({ install }, given, removeData) {
        const id = String(given)
        const answer = await install.uninstall(id, removeData === true)
        if (answer.ok) await switching.forget(id, { confirmed: true, isGone: true })
        return answer
      },
      'server-install:tunnels': ({ tunnels }) => tunnels.view(),
      'server-install:reconnect': ({ tunnels }, id) => tunnels.reconnect(String(id)),
    },
  })

  let lookAtPage = () => {}

  return {
    start: () => follow(() => undefined),
    placesChanged: () => follow(() => places.current().activeId),
    watch({ page }: AppWindow) {
      lookAtPage = holdPageWhileCutOff(page, isCutOff)
    },
    changed: () => lookAtPage(),
    /** How the way to a server is. Only where it is up does the server answer at its address. */
    tunnel(id: string): TunnelState | undefined {
      const state = opened()?.tunnels.view()[id]?.state
      return state === 'noServer' ? 'down' : state
    },
    ready: async (id: string, ms: number) => (await open()).tunnels.ready(id, ms),
    openAtLaunch: (window: AppWindow, entry: RemoteEntry) =>
      open()
        .then((servers) => servers.launch.open(window, entry))
        .catch((error) => {
          log(`ssh launch: ${reasonOf(error)}`)
          mainWindow.place.showThisComputer()
        }),
    close() {
      opened()?.install.cancel()
      opened()?.tunnels.stopAll()
    },
  }
}

const isBehindSsh = (entry: EnvironmentEntry) => isRemote(entry) && entry.ssh !== undefined
