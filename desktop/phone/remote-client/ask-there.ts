import type { ClientRequest, OutgoingHttpHeaders } from 'node:http'
import type { Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { connectChecked } from '../../../platform/checked-connection.ts'
import { bareAddress, inTailscaleRange, tailnetInterfaceAddresses } from '../../places/servers/tailnet.ts'

// Imported by its name, either would load a second HTTP client.
const http = process.getBuiltinModule('node:http')
const https = process.getBuiltinModule('node:https')

/** Until the answer begins. From then on, it may take as long as it likes. */
const SILENCE_MS = 30_000
/**
 * A page listens for news without an end. A computer that lost its power, or a network that was left, says no goodbye: the
 * system looks after half a minute of silence, three times, and then the page hears that it isn't connected.
 */
const LOOKS = { enable: true, initialDelay: 30_000, interval: 5_000, count: 3 }

export type AskThere = (
  endpoint: string,
  path: string,
  asked: {
    readonly method: string | undefined
    readonly headers: OutgoingHttpHeaders
    /** Nothing has come for too long: the request has ended. */
    readonly silent?: () => void
  },
) => ClientRequest

/** An address on the other computer, whatever a request names as its host. */
function desktopCompanionProxyTarget(endpoint: string, path: string): URL {
  const asked = URL.parse(path, endpoint)
  const target = asked && URL.parse(`${endpoint}${asked.pathname}${asked.search}`)
  if (target?.origin !== endpoint) throw new Error('Invalid remote request target')
  return target
}

/** Begins a request to the other computer. Whoever gets an answer clears its `setTimeout`. */
export const askThere: AskThere = (endpoint, path, { method, headers, silent }) => {
  const target = desktopCompanionProxyTarget(endpoint, path)
  const options = { method, headers, timeout: SILENCE_MS }
  const asking =
    target.protocol === 'https:'
      ? https.request(target, { ...options, agent: false })
      : http.request(target, { ...options, createConnection: connectInTailnet(target) })
  asking.on('socket', (socket) => socket.setKeepAlive(LOOKS))
  asking.on('timeout', () => {
    silent?.()
    asking.destroy()
  })
  return asking
}

/**
 * In a foreign network, the name of a tailnet's computer can lead to anybody, and there the token would go in the clear. So
 * what counts is where the connection really leads, and that it leaves by the tailnet.
 */
function connectInTailnet({ hostname, port }: URL) {
  const allowed = ({ localAddress = '', remoteAddress = '' }: Socket) =>
    inTailscaleRange(remoteAddress) &&
    tailnetInterfaceAddresses(networkInterfaces()).includes(bareAddress(localAddress))
  return (_: unknown, connected: (error: Error | null, socket: Socket) => void) => {
    const socket = connectChecked({ host: hostname, port: Number(port), allowed }, connected)
    // One that leads nowhere would be waited for much longer.
    socket.setTimeout(SILENCE_MS, () => socket.destroy(new Error('no connection')))
    return undefined
  }
}
