import { networkInterfaces } from 'node:os'
import { isRemote, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { createForgetPlace } from '../places/saving/forget-place.ts'
import { createMicrophoneConsent } from '../places/saving/microphone-consent.ts'
import { createNewFolder } from '../places/saving/new-folder.ts'
import { installPlaceChannels } from '../places/saving/place-channels.ts'
import { createFolderPurge } from '../places/saving/purge-folder.ts'
import { createServerFromLink } from '../places/saving/server-from-link.ts'
import { createServerConnect } from '../places/servers/server-connect.ts'
import { onTailnet } from '../places/servers/tailnet.ts'
import type { FolderSwitch } from '../places/switching/folder-switch.ts'
import type { PlaceSwitch } from '../places/switching/place-switch.ts'
import type { Switching } from '../places/switching/switching.ts'
import type { Ground } from './ground.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireSenders } from './senders.ts'

/** Saving new places and forgetting old ones. */
export function wireSaving({
  shell,
  places,
  cookieRequests,
  knownServers,
  defaultDir,
  mainWindow,
  senders,
  clicks,
  folders,
  ownEnvironmentId,
  lookAtHome,
  toThisComputer,
  endLending,
  dropMadeWith,
  letIn,
  serverOpened,
  t,
  log,
}: Pick<Ground, 'shell' | 'places' | 'cookieRequests' | 'knownServers' | 'defaultDir' | 't' | 'log'> & {
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: ReturnType<typeof wireSenders>
  clicks: Pick<PlaceSwitch<unknown>, 'ask'>
  folders: FolderSwitch
  /** This computer's, as its server tells it. */
  ownEnvironmentId: () => Promise<string | undefined>
  /** A server that is gone may have been the bots' home. */
  lookAtHome: () => unknown
  /** Takes the window off a place that goes. */
  toThisComputer: Switching['toThisComputer']
  /** Takes back all that this computer lent to a place. */
  endLending: (place: RemoteEntry) => Promise<unknown>
  /** Forgets with what this computer talks to bots at an address, and tells nobody there. */
  dropMadeWith: (origin: string) => Promise<void>
  /** The person said yes to the server that answers at a saved place now. */
  letIn: (id: string, environmentId: string) => void
  /** The person has just connected to it. */
  serverOpened: (entry: RemoteEntry) => unknown
}) {
  const { hub, desk, profiles, life } = shell
  const window = mainWindow.current
  const servers = createServerConnect({
    fetch: profiles.get().fetch,
    ownEnvironmentId,
    tailnet: () => onTailnet(networkInterfaces()),
    t,
  })
  const fromLink = createServerFromLink({
    places,
    desk,
    mainWindow,
    clicks,
    connect: servers.connectAsking,
    isStranger: knownServers.isStranger,
    async meetAnew({ origin, environmentId }) {
      await dropMadeWith(origin)
      knownServers.meetAnew(origin, environmentId)
    },
    letIn: (id, { environmentId }) => letIn(id, environmentId),
    opened: serverOpened,
    session: profiles.get,
    t,
  })
  const microphone = createMicrophoneConsent({ places, desk, mainWindow: window, servers: knownServers, t })
  const forget = createForgetPlace({
    places,
    desk,
    mainWindow: window,
    session: () => ({ ...profiles.get(), fetch: cookieRequests.fetch }),
    purgeFolder: createFolderPurge({
      places,
      defaultDir: () => defaultDir,
      runningDir: folders.dir,
      switching: folders.isSwitching,
      log,
    }),
    async stopSharing(entry) {
      if (!isRemote(entry)) return
      await endLending(entry)
      // Whoever has the port of a server on this computer now gets nothing that was made with that one.
      if (await profiles.isTaken(entry.origin)) await dropMadeWith(entry.origin)
    },
    microphone,
    lookAtHome,
    toThisComputer,
    t,
    log,
  })
  installPlaceChannels({
    hub,
    localWorkspaceOnly: senders.localWorkspaceOnly,
    desk,
    mainWindow: window,
    createLocalEnvironment: createNewFolder({
      places,
      packaged: life.facts.packaged,
      homeFolder: life.folder('home'),
      defaultDir: () => defaultDir,
    }),
    addFromLink: fromLink.addFromLink,
    forgetEnvironment: forget,
    t,
  })

  return {
    forget,
    addFromClipboard: fromLink.addServerFromClipboard,
    addFromLink: fromLink.addFromLink,
    connectAnew: fromLink.connectAnew,
    /** For a person who has seen what answers there. */
    connect: (address: string, code: string) => servers.connect(address, code, fromLink.openFound),
    probe: servers.probe,
    microphone,
  }
}
