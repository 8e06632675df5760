import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createServer } from '../profiles/http.ts'

/** A browser may have to start first, and ask which of the person's profiles it should open. */
const waitsMs = 10 * 60_000

/**
 * An address on this computer that leads this user's browser on to a link, and nobody else: every user can read the
 * commands that run here, the one that opens a browser among them.
 */
export async function secretLink(url: string): Promise<string> {
  const path = `/${randomUUID()}`
  const server = createServer((asked, answer) => {
    const leads = asked.url === path && userOf(asked) === process.getuid?.()
    answer.writeHead(leads ? 302 : 404, { 'cache-control': 'no-store', ...(leads && { location: url }) }).end()
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  setTimeout(() => server.close(), waitsMs).unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
}

/** Whose program is at the other end of a connection within this computer, by the system's own list. */
function userOf({ socket: { remotePort, localPort } }: IncomingMessage): number | undefined {
  const [from, to] = [remotePort, localPort].map(
    (port = 0) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`,
  )
  const row = readFileSync('/proc/net/tcp', 'latin1')
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find(([, local, remote]) => local === from && remote === to)
  return row && Number(row[7])
}
