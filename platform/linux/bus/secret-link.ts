import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { admitOwnCallers } from '../children/own-callers.js'
import { createServer } from '../profiles/http.ts'

/** A browser may have to start first, and ask which of the person's profiles it should open. */
const waitsMs = 10 * 60_000

/**
 * An address on this computer that leads this user's browser on to a link, and nobody else: every user can read the
 * commands that run here, the one that opens a browser among them. Many links lead to a sign-in: whoever learns such an
 * address could use it, or finish the sign-in with an account of their own. `followed` settles once the browser was there.
 */
export async function secretLink(url: string): Promise<{ address: string; followed: Promise<unknown> }> {
  const path = `/${randomUUID()}`
  const followed = Promise.withResolvers<void>()
  const server = createServer(({ url: asked }, answer) => {
    if (asked === path) answer.writeHead(302, { location: url, 'cache-control': 'no-store' }).end(followed.resolve)
    else answer.writeHead(404).end()
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const { port } = server.address() as AddressInfo
  admitOwnCallers(server, port)
  setTimeout(() => server.close(), waitsMs).unref()
  return { address: `http://127.0.0.1:${port}${path}`, followed: followed.promise }
}
