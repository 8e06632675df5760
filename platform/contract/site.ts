import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'

/** The test site, really served on this computer under two names. */
export async function openSite() {
  const asked = new Map<string, IncomingHttpHeaders>()
  const server = createServer((request, response) => {
    const path = request.url ?? '/'
    asked.set(path, request.headers)
    if (path === '/silent') return
    if (path.startsWith('/moved/')) return response.writeHead(302, { location: path.slice('/moved'.length) }).end()
    response.writeHead(200, { 'content-type': path.endsWith('.txt') ? 'application/octet-stream' : 'text/html' }).end()
  })
  const port = await listen(server)

  return {
    site: (path: string) => `http://127.0.0.1:${port}${path}`,
    elsewhere: (path: string) => `http://localhost:${port}${path}`,
    dead: 'http://127.0.0.1:6000/',
    headers: (path: string) => asked.get(path) as Readonly<Record<string, string | undefined>> | undefined,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  return (server.address() as AddressInfo).port
}
