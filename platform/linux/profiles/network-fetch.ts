import { once } from 'node:events'
import type { Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { lookUp } from '../../look-up.ts'
import type { OpenSocket } from '../../profiles.ts'
import { isLoopback } from './loopback.ts'
import { connectThrough, type ProxyPorts } from './proxy-server.ts'
import type { Way } from './system-proxy.ts'

interface Needs {
  readonly way: Promise<Way>
  readonly ownPorts: ProxyPorts
  /** This computer's own. */
  readonly addresses?: () => readonly string[]
  readonly log: (line: string) => void
}

const ownAddresses = () =>
  Object.values(networkInterfaces()).flatMap((found = []) => found.map(({ address }) => address))

/** A fetch that connects as pages do: by the same proxy. How long it waits for an answer is its caller's affair alone. */
export function createNetworkFetch(needs: Needs): typeof fetch {
  let agent: ReturnType<typeof openAgent> | undefined
  let openToAll: ReturnType<typeof openAgent> | undefined
  let turn: Promise<unknown> = Promise.resolve()
  const { addresses = ownAddresses } = needs
  let from: readonly string[] = []
  const sockets = new Set<Socket>()
  const opened = (socket: Socket) => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  }
  return async (url, init) => {
    const now = addresses()
    // Nothing comes any more to an address that this computer has lost: whoever hears something there would wait in vain.
    const lost = from.filter((address) => !now.includes(address))
    for (const socket of sockets) if (lost.includes(socket.localAddress ?? '')) socket.destroy()
    from = now
    agent ??= openAgent(needs, opened)
    const dispatcher = await agent
    // Hundreds of places may be asked at once, and to begin with one takes a millisecond: the app answers in between.
    turn = turn.then(() => new Promise((next) => setImmediate(next)))
    await turn
    const ask = (dispatcher: object) => fetch(url, { ...init, dispatcher } as RequestInit)
    return ask(dispatcher).catch(async (error) => {
      if (!(error.cause instanceof PortTaken) || isPersonal(init)) throw error
      openToAll ??= openAgent(needs, opened, () => false)
      return ask(await openToAll)
    })
  }
}

/** Opens WebSockets by the same way. */
export function createNetworkSockets(needs: Needs): OpenSocket {
  return async (url, headers) => {
    const connections = new Set<Socket>()
    let hasEnded = false
    const dispatcher = await openAgent(needs, (connection) => {
      connections.add(connection)
      if (hasEnded) connection.destroy()
    })
    return {
      socket: new WebSocket(url, { headers, dispatcher } as WebSocketInit),
      end() {
        hasEnded = true
        for (const connection of connections) connection.destroy()
      },
    }
  }
}

/** Whether a request may say something that is for the person's own server alone. Anybody may be asked who they are. */
function isPersonal({ method = 'GET', headers }: RequestInit = {}) {
  const sent = new Headers(headers)
  return method.toUpperCase() !== 'GET' || sent.has('cookie') || sent.has('authorization')
}

class PortTaken extends Error {}

async function openAgent(
  { way: found, ownPorts, log }: Needs,
  opened: (socket: Socket) => void,
  isTaken = ownPorts.isTaken,
) {
  trusted ??= trustSystem().catch((error) => log(`whom the system trusts can't be read: ${error.message}`))
  // By their files: the package as a whole takes three times as long to load.
  const [way, { default: Agent }, { default: connector }] = await Promise.all([
    found,
    import('undici/lib/dispatcher/agent.js'),
    import('undici/lib/core/connect.js'),
    trusted,
  ])
  // Where the person has their tools trust anybody, their sign-ins would go to whoever is in between.
  const direct = connector({ allowH2: false, timeout: 0, lookup: lookUp, rejectUnauthorized: true })
  return new Agent({
    headersTimeout: 0,
    bodyTimeout: 0,
    async connect(to, done) {
      const server = await way(to.hostname)
      const encrypted = to.protocol === 'https:'
      const port = Number(to.port) || (encrypted ? 443 : 80)
      if (!server) {
        const hostname = isLoopback(to.hostname) ? ownPorts.hostFor(to.hostname, port) : to.hostname
        return direct({ ...to, hostname }, (...connected) => {
          if (connected[1]) opened(connected[1])
          if (!connected[1] || !isTaken(connected[1])) return done(...connected)
          connected[1].destroy()
          done(new PortTaken(`another program has the port ${port} of the person's server`), null)
        })
      }
      connectThrough(server, to.hostname, port, ownPorts).then(
        (socket) => {
          opened(socket)
          if (encrypted) direct({ ...to, httpSocket: socket }, done)
          else done(null, socket)
        },
        (error) => done(error, null),
      )
    },
  })
}

let trusted: Promise<void> | undefined

/** The whole process trusts whom the system trusts. A thread reads them: that takes 50 ms. */
async function trustSystem() {
  const [{ Worker }, tls] = await Promise.all([import('node:worker_threads'), import('node:tls')])
  const read = `require('node:worker_threads').parentPort.postMessage(require('node:tls').getCACertificates('system'))`
  const [ofSystem] = await once(new Worker(read, { eval: true }), 'message')
  tls.setDefaultCACertificates([...new Set([...tls.getCACertificates('default'), ...ofSystem])])
}
