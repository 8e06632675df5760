import { timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { type AddressInfo, isIPv4 } from 'node:net'
import type { Duplex } from 'node:stream'
import { DESKTOP_MUTATION_HEADER } from '../../this-computer/server-child/desktop-server-auth.ts'
import { RELAY_PORTS } from '../../this-computer/server-child/local-server.ts'
import { createOpenSockets, isWebSocket } from '../joined-sockets.ts'
import type { DesktopCompanionAccess } from './access.ts'
import { type AskThere, askThere } from './ask-there.ts'
import { proxyDesktopCompanionApi, proxyDesktopCompanionUpgrade, refuse } from './pass-on.ts'

const { createServer } = process.getBuiltinModule('node:http')

/** What the other computer answers: its bots and chats, and who it is. All else is this app's own pages. */
const THERE = /^\/(api\/|vps-viewer\/|\.well-known\/marlzelk\/environment$)/
const SHOWS_DESKTOPS = /^\/vps-viewer\//
/** Who keeps a connection for the next request would find it closed just then. */
const IDLE_MS = 120_000
const LOOPBACK = ['localhost', 'localhost.', '::1', '0:0:0:0:0:0:0:1']

interface PageFile {
  readonly headers: Readonly<Record<string, string | string[]>>
  readonly body: unknown
}

interface Needs {
  readonly access: DesktopCompanionAccess
  /** A file of the app's pages by its path, or the page of that name. */
  readonly pageFile: (path: string) => PageFile | undefined
  /** What only this app's window sends along. Every program on this computer can ask here. */
  readonly ownerToken: string
  readonly ports?: readonly number[]
  readonly ask?: AskThere
}

export type DesktopCompanionRelay = Awaited<ReturnType<typeof startDesktopCompanionRelay>>

/** Stands in for this computer's server: it has this app's own pages, and the other computer answers what they ask. */
export async function startDesktopCompanionRelay({
  access,
  pageFile,
  ownerToken,
  ports = RELAY_PORTS,
  ask = askThere,
}: Needs) {
  const sockets = createOpenSockets()
  // A big file for a bot may take longer than the five minutes that are usual.
  const limits = { requestTimeout: 0, keepAliveTimeout: IDLE_MS }
  const server = await listenAtFirst(ports, () => createServer(limits, answer).on('upgrade', connect))

  return {
    port: (server.address() as AddressInfo).port,
    close() {
      sockets.end()
      server.close()
      server.closeAllConnections()
    },
  }

  function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isFromHere(request)) return refuse(response, 403, 'forbidden: loopback client required')
    const path = pathOf(request)
    if (path === undefined) return refuse(response, 400, 'invalid request target')
    if (!THERE.test(path)) return sendPage(path, request, response)
    if (!isOwners(request)) return refuse(response, 403, 'forbidden: only the window of this app may ask')
    proxyDesktopCompanionApi(request, response, access, ask)
  }

  function connect(request: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on('error', () => socket.destroy())
    const mayPass = isFromHere(request) && isOwners(request) && isWebSocket(request)
    if (!mayPass || !SHOWS_DESKTOPS.test(pathOf(request) ?? '')) return void socket.destroy()
    proxyDesktopCompanionUpgrade(request, socket, head, access, ask, sockets)
  }

  function isOwners({ headers }: IncomingMessage): boolean {
    const [own, given] = [Buffer.from(ownerToken), Buffer.from(String(headers[DESKTOP_MUTATION_HEADER.toLowerCase()]))]
    return own.length === given.length && timingSafeEqual(own, given)
  }

  function sendPage(path: string, { method }: IncomingMessage, response: ServerResponse) {
    if (method !== 'GET') return refuse(response, 404, 'no route')
    const file = pageFile(path) ?? pageFile('/index')
    if (!file) return refuse(response, 503, 'The desktop UI is not built')
    const isPage = /^text\/html/.test(String(file.headers['content-type']))
    response.writeHead(200, { ...file.headers, ...(isPage && { 'cache-control': 'no-store' }) })
    response.end(file.body)
  }
}

async function listenAtFirst(ports: readonly number[], make: () => Server) {
  for (const port of ports) {
    const server = make().listen(port, '127.0.0.1')
    try {
      await once(server, 'listening')
      return server
    } catch (error) {
      server.close()
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
  }
  throw new Error('Every desktop companion relay port is already in use')
}

const pathOf = ({ url = '/' }: IncomingMessage) => URL.parse(url, 'http://127.0.0.1')?.pathname

/** A name that somebody else's page led to this computer is none of its own, and neither is that page. */
function isFromHere({ headers: { host = '', origin } }: IncomingMessage): boolean {
  const name = hostName(host.trim().toLowerCase())
  const isLoopback = LOOPBACK.includes(name) || (isIPv4(name) && name.startsWith('127.'))
  return isLoopback && (origin === undefined || origin === URL.parse(`http://${host}`)?.origin)
}

function hostName(host: string): string {
  if (host.startsWith('[')) return /^\[(.*?)\]/.exec(host)?.[1] ?? ''
  const [name = '', ...port] = host.split(':')
  return port.length === 1 ? name : host
}
