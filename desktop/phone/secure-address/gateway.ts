import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { type Duplex, pipeline } from 'node:stream'
import { forNextHop } from '../../../platform/hop-headers.ts'
import type { OriginTarget } from '../companion/private-origin.ts'
import { createOpenSockets, isWebSocket, joinSockets } from '../joined-sockets.ts'

const { createServer, request } = process.getBuiltinModule('node:http')

/** Until the companion's answer begins. From then on, it may take as long as it likes. */
const SILENCE_MS = 30_000
/** Who keeps a connection for the next request would find it closed just then. */
const IDLE_MS = 120_000

interface Gateway {
  /** From now on nothing gets through, and what is under way is cut off. */
  refuse(): void
  /** Settles once others can have the port. */
  close(): Promise<void>
}

/**
 * Where what comes by the secure address enters this computer. It leads to one running companion and to nobody else. Fails
 * when another program has the port.
 */
export async function openGateway({
  target,
  port,
  isAlive,
  silenceMs = SILENCE_MS,
}: {
  readonly target: OriginTarget
  readonly port: number
  /** Another program could have the companion's place once it is gone. */
  readonly isAlive: () => boolean
  readonly silenceMs?: number
}): Promise<Gateway> {
  const { socketPath } = target
  const tunnels = createOpenSockets()
  let isOpen = true
  const mayPass = () => isOpen && isAlive()

  const server = createServer({ requestTimeout: 0, keepAliveTimeout: IDLE_MS }, pass)
  server.on('upgrade', passSocket)
  server.on('clientError', (_, socket) => socket.destroy())
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')

  const gateway: Gateway = {
    refuse() {
      isOpen = false
      server.closeAllConnections()
      tunnels.end()
    },
    async close() {
      const closed = once(server, 'close')
      server.close()
      gateway.refuse()
      await closed
    },
  }
  return gateway

  function ask({ method, url, rawHeaders }: IncomingMessage, more: readonly string[], why: string) {
    const headers = [...forNextHop(rawHeaders), ...more]
    const onward = request({ socketPath, method, path: url, headers, agent: false, timeout: silenceMs })
    onward.on('timeout', () => onward.destroy(new Error(why)))
    return onward
  }

  function pass(incoming: IncomingMessage, response: ServerResponse) {
    if (!mayPass()) return refuse(response)
    const isChunked = incoming.headers['transfer-encoding'] !== undefined
    const framing = isChunked ? ['Transfer-Encoding', 'chunked'] : []
    // One that may close after its answer does so in the middle of a body that it refuses, and the answer is lost.
    const onward = ask(incoming, ['Connection', 'keep-alive', ...framing], 'companion origin timed out')
    response.once('close', () => onward.destroy())
    // One that refuses a body may close before it has read all of that. Its answer counts.
    onward.on('error', () => response.headersSent || refuse(response))
    onward.once('close', () => incoming.resume())
    onward.on('response', (answer) => {
      onward.setTimeout(0)
      if (!mayPass()) {
        onward.destroy()
        return refuse(response)
      }
      response.writeHead(answer.statusCode ?? 502, forNextHop(answer.rawHeaders))
      response.flushHeaders()
      // An answer that breaks off must not look whole.
      pipeline(answer, response, (error) => error && response.destroy())
    })
    incoming.pipe(onward)
  }

  function passSocket(incoming: IncomingMessage, socket: Duplex, head: Buffer) {
    socket.on('error', () => socket.destroy())
    if (!mayPass() || !isWebSocket(incoming)) return void socket.destroy()
    tunnels.add(socket)
    const onward = ask(
      incoming,
      ['Connection', 'Upgrade', 'Upgrade', 'websocket'],
      'companion origin upgrade timed out',
    )
    socket.once('close', () => onward.destroy())
    onward.on('error', () => socket.destroy())
    onward.on('response', (answer) => {
      answer.resume()
      socket.destroy()
    })
    onward.on('upgrade', (answer, companion, first) => {
      companion.setTimeout(0)
      tunnels.add(companion)
      companion.on('error', () => socket.destroy())
      if (!mayPass()) {
        companion.destroy()
        return void socket.destroy()
      }
      joinSockets({ socket, head }, { answer, socket: companion, head: first })
    })
    onward.end()
  }
}

function refuse(response: ServerResponse) {
  const body = JSON.stringify({ error: 'companion origin unavailable' })
  response.writeHead(503, {
    'cache-control': 'private, no-store',
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(body),
  })
  response.end(body)
}
