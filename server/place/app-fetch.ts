import type { OwnPorts } from '../../platform/linux/profiles/own-ports.ts'

/**
 * Asks other places as the app does that started this server: by the same proxy, and trusting whom the system trusts. While
 * a place on this computer is away, anybody's program can take its port: the app knows whose it is, and notes it anew when
 * the person connects to another one there. It loads when it is first needed.
 */
export function createAppFetch(
  /** The app's data folder. */
  data: string,
): typeof fetch {
  let opening: Promise<typeof fetch> | undefined

  async function open() {
    const [{ isPrivateHost }, { createNetworkFetch }, { createOwnPorts, ownPortsFile }, { readSystemProxy }] =
      await Promise.all([
        import('../../desktop/places/servers/server-address.ts'),
        import('../../platform/linux/profiles/network-fetch.ts'),
        import('../../platform/linux/profiles/own-ports.ts'),
        import('../../platform/linux/profiles/system-proxy.ts'),
      ])
    const log = console.error
    const noted = () => createOwnPorts({ file: ownPortsFile(data), log })
    const ownPorts: Pick<OwnPorts, 'hostFor' | 'isTaken'> = {
      hostFor: (host, port) => noted().hostFor(host, port),
      isTaken: (connection) => noted().isTaken(connection),
    }
    // What goes there without encryption is for no proxy to read.
    const way = readSystemProxy({ env: process.env, log }).then(
      (ofSystem) => (host: string) => (isPrivateHost(host) ? undefined : ofSystem?.(host)),
    )
    return createNetworkFetch({ way, ownPorts, log })
  }

  return async (url, init) => {
    opening ??= open()
    return (await opening)(url, init)
  }
}
