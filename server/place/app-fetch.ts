import type { OwnPorts } from '../../platform/linux/profiles/own-ports.ts'
import type { SystemProxy } from '../../platform/linux/profiles/system-proxy.ts'

const PROXY_LASTS_MS = 60_000

/**
 * Asks other places as the app does that started this server: by the same proxy, and trusting whom the system trusts. While
 * a place on this computer is away, anybody's program can take its port: the app knows whose it is, and notes it anew when
 * the person connects to another one there. So does it with the keys of servers. It loads when it is first needed.
 */
export function createAppFetch(
  /** The app's data folder. */
  data: string,
): typeof fetch {
  let opening: Promise<typeof fetch> | undefined
  let desktop: Promise<(url: string) => Promise<readonly string[]>> | undefined

  async function open() {
    const [
      { isPrivateHost },
      { createServerKeys, serverKeysFile },
      { createNetworkFetch },
      ports,
      { readSystemProxy },
    ] = await Promise.all([
      import('../../desktop/places/servers/server-address.ts'),
      import('../../desktop/places/servers/server-keys.ts'),
      import('../../platform/linux/profiles/network-fetch.ts'),
      import('../../platform/linux/profiles/own-ports.ts'),
      import('../../platform/linux/profiles/system-proxy.ts'),
    ])
    const log = console.error
    const noted = () => ports.createOwnPorts({ file: ports.ownPortsFile(data), log })
    const ownPorts: Pick<OwnPorts, 'hostFor' | 'isTaken'> = {
      hostFor: (host, port) => noted().hostFor(host, port),
      isTaken: (connection) => noted().isTaken(connection),
    }
    let ofSystem: SystemProxy | undefined
    let read: Promise<SystemProxy | undefined> | undefined
    let readAt = 0
    /** The person may set another one at any time, and the desktop doesn't tell this server. */
    function readProxy() {
      if (read && performance.now() - readAt < PROXY_LASTS_MS) return read
      readAt = performance.now()
      read = readSystemProxy({ env: process.env, before: ofSystem, lookUp, log })
      return read
    }
    const lookUp = async (url: string) => (await lookingUp())(url)
    // What goes there without encryption is for no proxy to read.
    const way = Promise.resolve((host: string) => (isPrivateHost(host) ? undefined : ofSystem?.(host)))
    const ask = createNetworkFetch({ way, ownPorts, log })
    const keys = { ...serverKeysFile(data), write() {} }
    return (async (url: string, init: RequestInit = {}) => {
      ofSystem = await readProxy()
      return createServerKeys({ file: keys, log }).proven(ask)(url, init)
    }) as typeof fetch
  }

  /** Few networks have a rule for each host, which the desktop has to be asked for. */
  function lookingUp() {
    desktop ??= Promise.all([
      import('../../platform/linux/bus/bus.ts'),
      import('../../platform/linux/bus/proxy-lookup.ts'),
    ]).then(([{ createBus, sessionBusAddress }, { createProxyLookUp }]) =>
      createProxyLookUp(createBus({ address: sessionBusAddress(process.env), log: console.error })),
    )
    return desktop
  }

  return async (url, init) => {
    opening ??= open()
    return (await opening)(url, init)
  }
}
