import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, RequestOptions, ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import { connectChecked } from '../../checked-connection.ts'
import { forNextHop, headerLines, type RawHeaders } from '../../hop-headers.ts'
import type { LocalRequest } from '../../profiles.ts'
import { createDoor } from './door.ts'
import { Agent, createServer, maxHeaderSize, request } from './http.ts'
import { isAskedHere, isLoopback, reachable, type ShownPage } from './loopback.ts'
import type { OwnPorts } from './own-ports.ts'
import { connectThrough, type ProxyPorts, type ProxyServer } from './proxy-server.ts'
import type { Way } from './system-proxy.ts'

export type LocalAnswer = 'refuse' | Readonly<Record<string, string>> | undefined

/** Whose connection this is. Requests inside a tunnel name no host themselves: `base` does. */
interface Caller {
  readonly user: string
  readonly base?: string
}

/** Where a request goes on to, and what it says there. */
type Onward = RequestOptions & { readonly url: string; readonly headers: RawHeaders } & Checked
interface Checked {
  readonly host: string
  readonly port: number
  /** Whether it goes straight there, but not to the app's own server. */
  readonly isAnother: boolean
  /** Whether the rule still lets it there, once there is a connection. */
  readonly allowed: () => boolean
}

const tlsHello = 0x16
/** Far longer than anybody takes to begin an answer that isn't worked on. */
const SILENCE_MS = 10_000
const signInFirst = `HTTP/1.1 407 Proxy Authentication Required\r\n${headerLines([
  ...['Proxy-Authenticate', 'Basic realm="local"'],
  ...['Content-Length', '0', 'Connection', 'close'],
])}\r\n`

/**
 * The road of the pages' requests to this computer. It stands on a port that every local program can find, so it
 * answers nobody but the engine, which signs in with a password made anew at each launch.
 */
export async function openLocalProxy({
  rule,
  pages,
  ownPorts,
  through,
  unanswered,
  refused,
}: {
  /** Asked with the name a partition signed in by. */
  rule(user: string, request: LocalRequest): LocalAnswer
  /** Of this partition. */
  pages(user: string): readonly ShownPage[]
  ownPorts: Pick<OwnPorts, 'hostFor' | 'signedIn' | 'isTaken'>
  /** The server that this partition's connections to a host go by, if any. */
  through(user: string, host: string): ReturnType<Way>
  /** A request to this computer has waited long for its answer to begin. */
  unanswered(user: string, url: string): void
  /** Somebody came without the password, and not to load a document, with which the engine signs in. */
  refused(): void
}) {
  const secret = randomBytes(32)
  /** Each partition's own: whoever drives a page sees it in that page's requests. */
  const passwordOf = (user: string) => createHmac('sha256', secret).update(user).digest('base64url')
  const kept = checking(new Agent({ keepAlive: true, maxFreeSockets: 32 }))
  const single = checking(new Agent())
  const tunnels = new Map<Duplex, Caller>()

  // `outer` is what the engine connects to; `inner` reads the plain requests inside its tunnels, WebSockets above all.
  const patient = { keepAliveTimeout: 0, requestTimeout: 0 }
  const inner = createServer(patient, pass).on('upgrade', passUpgrade)
  const outer = createServer(patient, pass).on('upgrade', passUpgrade).on('connect', passTunnel)
  const { door, close } = createDoor(letIn)
  await new Promise<void>((done, fail) => door.once('error', fail).listen(0, '127.0.0.1', done))
  door.unref()
  const { port } = door.address() as AddressInfo
  const ownAddress = `http://127.0.0.1:${port}/`
  // Node.js has no public name for it.
  const { fd } = (door as unknown as { _handle: { fd: number } })._handle

  return {
    port,
    /** Its listening socket, for whoever must keep the port from others once this process is gone. */
    descriptor: fd,
    passwordOf,
    close() {
      close()
      outer.closeAllConnections()
      for (const socket of tunnels.keys()) socket.destroy()
      kept.destroy()
    },
  }

  function letIn(socket: Socket, words: Buffer) {
    const head = words.toString('latin1', 0, maxHeaderSize)
    const [, sign] = /^proxy-authorization: *(.+)$/im.exec(head) ?? []
    if (callerBy(sign)) {
      socket.unshift(words)
      return void outer.emit('connection', socket)
    }
    const isDocument = head.startsWith(`GET ${ownAddress} `) || /^accept:.*text\/html/im.test(head)
    // The engine can sign in while it loads a document. Anything else would wait for a password box nobody sees.
    if (isDocument || head.startsWith('CONNECT ')) socket.write(signInFirst)
    socket.destroySoon()
    if (!isDocument) refused()
  }

  function callerBy(sign = ''): Caller | undefined {
    const [, sent = ''] = /^basic (.+)$/i.exec(sign.trim()) ?? []
    const [user, given] = Buffer.from(sent, 'base64').toString().split(':')
    return user && given && same(given, passwordOf(user)) ? { user } : undefined
  }

  /** The engine signs each request. */
  function callerOf({ socket, headers }: IncomingMessage): Caller | undefined {
    return tunnels.get(socket) ?? callerBy(headers['proxy-authorization'])
  }

  /** The way on for a request; undefined when it may not go. */
  async function wayOf(incoming: IncomingMessage, { user, base }: Caller): Promise<Onward | undefined> {
    // Put together as texts: a path that begins with two slashes would otherwise name another host.
    const url = URL.parse((base ?? '') + incoming.url)
    if (url?.protocol !== 'http:' || Number(url.port) === port) return
    if (isLoopback(url.hostname) && !isAskedHere(incoming.headers, url.host, pages(user))) return
    const judge = () => (isLoopback(url.hostname) ? rule(user, asked(spelled(url, incoming), incoming)) : undefined)
    const answer = judge()
    if (answer === 'refuse') return
    // Not the server that a rule gives headers for: it knows who answers there.
    const name = reachable(url.hostname)
    const at = Number(url.port || 80)
    const server = await through(user, name)
    return {
      url: url.href,
      host: name,
      port: at,
      isAnother: !answer && !server,
      allowed: () => judge() !== 'refuse',
      path: url.pathname + url.search,
      method: incoming.method ?? 'GET',
      headers: [...forNextHop(incoming.rawHeaders, answer), ...Object.entries(answer ?? {}).flat()],
      // Node.js asks a connection of its own only where there is no agent.
      ...(server && { agent: undefined, createConnection: by(server, name, at, ownPorts) }),
    }
  }

  function ask({ headers }: IncomingMessage, way: RequestOptions & Partial<Checked>) {
    const onward = request(way)
    if (way.isAnother && headers.cookie) onward.once('socket', ownPorts.signedIn)
    return onward
  }

  async function pass(incoming: IncomingMessage, response: ServerResponse) {
    const caller = callerOf(incoming)
    if (!caller) return void incoming.socket.destroy()
    if (incoming.url === ownAddress) return void response.writeHead(204).end() // only came to sign in
    const way = await wayOf(incoming, caller)
    if (!way || response.destroyed) return void incoming.socket.destroy()

    const chunked = incoming.headers['transfer-encoding'] !== undefined
    const hasBody = chunked || incoming.headers['content-length'] !== undefined
    // A server that may close after its answer does so in the middle of a body it refuses, and the answer is lost.
    const headers = [...way.headers, 'Connection', 'keep-alive', ...(chunked ? ['Transfer-Encoding', 'chunked'] : [])]
    // A server may close an idle connection just as it is used again. Only what has no body can be said twice.
    const agent = hasBody ? single : kept
    const silence = setTimeout(unanswered, SILENCE_MS, caller.user, way.url).unref()
    send(!hasBody)

    function send(again: boolean) {
      const onward = ask(incoming, { agent, ...way, headers })
      const abandon = () => onward.destroy()
      response.once('close', abandon)
      onward.on('response', (answer) => {
        clearTimeout(silence)
        if (response.destroyed) return void answer.destroy()
        // The engine would take another's 407 for ours.
        const status = answer.statusCode === 407 ? 502 : (answer.statusCode ?? 502)
        try {
          response.writeHead(status, answer.statusMessage, forNextHop(answer.rawHeaders))
        } catch {
          return void incoming.socket.destroy() // a status that no server may give
        }
        response.write('', 'latin1') // sends the headers now, byte for byte
        pipeline(answer, response, () => {})
      })
      onward.on('error', () => {
        if (response.headersSent) return // what has come of the answer goes on to the page
        response.off('close', abandon)
        if (again && onward.reusedSocket) return send(false)
        incoming.socket.destroy() // the page sees a failed request, as it would without us
      })
      if (!hasBody) return void onward.end()
      incoming.pipe(onward)
      // A server may refuse a body before it has read it all; the engine looks at the answer once it has sent the rest.
      onward.once('close', () => incoming.resume())
    }
  }

  async function passUpgrade(incoming: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on('error', () => {})
    const caller = callerOf(incoming)
    if (!caller) return void socket.destroy()
    const way = await wayOf(incoming, caller)
    if (!way) return void socket.destroy()
    const upgrade = ['Connection', 'Upgrade', 'Upgrade', incoming.headers.upgrade ?? '']
    const onward = ask(incoming, { agent: single, ...way, headers: [...way.headers, ...upgrade] })
    onward.on('error', () => socket.destroy())
    onward.on('upgrade', (answer, other, rest) => {
      socket.write(`HTTP/1.1 ${answer.statusCode} ${answer.statusMessage}\r\n${headerLines(answer.rawHeaders)}\r\n`)
      if (rest.length) socket.write(rest)
      if (head.length) other.write(head)
      join(socket, other)
    })
    onward.on('response', (answer) => {
      const headers = [...forNextHop(answer.rawHeaders), 'Connection', 'close']
      socket.write(`HTTP/1.1 ${answer.statusCode} ${answer.statusMessage}\r\n${headerLines(headers)}\r\n`)
      pipeline(answer, socket, () => {})
    })
    onward.end()
  }

  function passTunnel(incoming: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on('error', () => {})
    const caller = callerOf(incoming)
    if (!caller) return void socket.destroy()
    const url = URL.parse(`https://${incoming.url}`)
    if (!url || Number(url.port) === port) return void socket.destroy()
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    if (head.length) socket.unshift(head)
    socket.once('readable', () => {
      const first: Buffer | null = socket.read()
      if (!first) return void socket.destroy()
      socket.unshift(first)
      if (first[0] === tlsHello) return passSealed(incoming, socket, caller, url)
      tunnels.set(socket, { user: caller.user, base: `http://${incoming.url}` })
      socket.once('close', () => tunnels.delete(socket))
      inner.emit('connection', socket)
    })
  }

  /** Nothing can be added inside an encrypted connection; it can still be refused. */
  async function passSealed(incoming: IncomingMessage, socket: Duplex, { user }: Caller, url: URL) {
    const allowed = () => !isLoopback(url.hostname) || rule(user, asked(url.href, incoming)) !== 'refuse'
    if (!allowed()) return void socket.destroy()
    const host = reachable(url.hostname)
    const at = Number(url.port || 443)
    const server = await through(user, host)
    if (!server)
      return connectChecked({ host, port: at, allowed }, (error, other) =>
        error ? socket.destroy() : join(socket, other),
      )
    connectThrough(server, host, at, ownPorts).then(
      (other) => join(socket, other),
      () => socket.destroy(),
    )
  }

  function checking(agent: InstanceType<typeof Agent>) {
    agent.createConnection = (options, done) => {
      const { port, isAnother, ...way } = options as unknown as Checked
      const host = isAnother ? ownPorts.hostFor(way.host, port) : way.host
      const allowed = (socket: Socket) => way.allowed() && !(isAnother && ownPorts.isTaken(socket))
      connectChecked({ host, port, allowed }, (error, socket) => done?.(error, socket))
      return undefined
    }
    return agent
  }
}

function join(one: Duplex, other: Duplex) {
  pipeline(one, other, () => {})
  pipeline(other, one, () => {})
}

function by(server: ProxyServer, host: string, port: number, ports: ProxyPorts) {
  return (_: object, done: (error: Error | null, socket: Socket) => void) => {
    connectThrough(server, host, port, ports).then(
      (socket) => done(null, socket),
      (error) => done(error, undefined as never),
    )
    return undefined
  }
}

function asked(url: string, { headers }: IncomingMessage): LocalRequest {
  return { url, headers: headers as LocalRequest['headers'] }
}

/** WebSockets arrive as plain upgrades; rules know them by their own scheme. */
function spelled(url: URL, { headers }: IncomingMessage) {
  return headers.upgrade?.toLowerCase() === 'websocket' ? url.href.replace(/^http/, 'ws') : url.href
}

function same(one: string, other: string) {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(one), digest(other))
}
