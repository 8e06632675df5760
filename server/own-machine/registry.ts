import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { packServer } from './pack.ts'

/** A package registry that knows the server's package alone. */
export async function openRegistry() {
  const packages = new Map<string, Parameters<typeof packServer>[1]>()
  const server = createServer(({ url = '' }, response) => {
    const [, version = ''] = /^\/marlzelk\/-\/(.+)\.tgz$/.exec(url) ?? []
    const found = packages.has(version)
      ? packServer(version, packages.get(version))
      : url === '/marlzelk' && packages.size > 0 && JSON.stringify(about())
    response.writeHead(found ? 200 : 404, { 'cache-control': 'no-store' }).end(found || '{}')
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const about = () => ({
    name: 'marlzelk',
    'dist-tags': { latest: [...packages.keys()].at(-1) },
    versions: Object.fromEntries(
      [...packages.keys()].map((version) => [
        version,
        { name: 'marlzelk', version, dist: { tarball: `${origin}/marlzelk/-/${version}.tgz` } },
      ]),
    ),
  })

  return {
    origin,
    /** From now on it is the newest. */
    offer: (version: string, how?: Parameters<typeof packServer>[1]) => void packages.set(version, how),
    async close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
