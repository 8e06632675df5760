import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { type Duplex, pipeline } from 'node:stream'
import { type createOpenSockets, joinSockets } from '../joined-sockets.ts'
import type { DesktopCompanionAccess } from './access.ts'
import type { AskThere } from './ask-there.ts'

/** What goes there, and what comes back. No cookie passes, either way. */
const THERE = ['content-type', 'content-length', 'last-event-id']
const BACK = ['content-type', 'content-length', 'content-disposition', 'cache-control']
const UPGRADE = ['key', 'version', 'protocol', 'extensions'].map((name) => `sec-websocket-${name}`)
/** The answer comes from elsewhere, but stands at the address of this app's own pages: as a document it is none of them. */
const NO_PAGE = { 'content-security-policy': 'sandbox', 'x-content-type-options': 'nosniff' }

const only = (names: readonly string[], headers: IncomingHttpHeaders) =>
  Object.fromEntries(names.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]])))
const signed = ({ token }: DesktopCompanionAccess) => ({ authorization: `Bearer ${token}` })

/** Says no to a page. An answer that has begun breaks off, so that nobody takes it for whole. */
export function refuse(response: ServerResponse, status: number, error: string) {
  if (response.headersSent) return void response.destroy()
  const body = JSON.stringify({ error })
  response.writeHead(status, {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(body),
    'cache-control': 'private, no-store',
  })
  response.end(body)
}

/** Has the other computer answer a page's request. */
export function proxyDesktopCompanionApi(
  request: IncomingMessage,
  response: ServerResponse,
  access: DesktopCompanionAccess,
  askThere: AskThere,
) {
  const { method, url = '/', headers } = request
  // The system's own words would say no more to the person, and name the other computer's address.
  let why = 'Could not reach the remote computer'
  const asking = askThere(access.endpoint, url, {
    method,
    headers: { accept: headers.accept ?? '*/*', ...signed(access), ...only(THERE, headers) },
    silent() {
      why = 'The remote computer did not answer'
    },
  })
  asking.on('error', () => refuse(response, 502, why))
  asking.on('response', (answer) => {
    asking.setTimeout(0)
    response.writeHead(answer.statusCode ?? 502, { ...only(BACK, answer.headers), ...NO_PAGE })
    // Whoever listens for news has yet to hear that somebody is there.
    response.flushHeaders()
    pipeline(answer, response, (error) => error && response.destroy())
  })
  response.once('close', () => asking.destroy())
  request.pipe(asking)
}

/** Has the other computer take a page's WebSocket. Where it doesn't, the page's ends without a word. */
export function proxyDesktopCompanionUpgrade(
  { url = '/', headers }: IncomingMessage,
  socket: Duplex,
  head: Buffer,
  access: DesktopCompanionAccess,
  askThere: AskThere,
  open: ReturnType<typeof createOpenSockets>,
) {
  open.add(socket)
  const end = () => void socket.destroy()
  const asking = askThere(access.endpoint, url, {
    method: 'GET',
    headers: { ...signed(access), connection: 'Upgrade', upgrade: 'websocket', ...only(UPGRADE, headers) },
  })
  socket.once('close', () => asking.destroy())
  asking.on('error', end)
  asking.on('response', (answer) => {
    answer.resume()
    end()
  })
  asking.on('upgrade', (answer, there, first) => {
    there.setTimeout(0)
    open.add(there)
    there.on('error', end)
    joinSockets({ socket, head }, { answer, socket: there, head: first })
  })
  asking.end()
}
