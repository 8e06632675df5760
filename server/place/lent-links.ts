import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { type Duplex, duplexPair } from 'node:stream'
import type { Site } from '../../desktop/lending/device-link/egress.ts'
import {
  createLinkMux,
  type LinkMux,
  type StreamAnswer,
  type StreamTarget,
} from '../../desktop/lending/device-link/link-mux.ts'
import type { Caller } from '../http.ts'
import { type Line, takeWebSocket } from '../web-socket.ts'
import type { LentComputers } from './lent-computers.ts'
import type { Power } from './power.ts'

const PATH = /^\/api\/shared-computers\/([^/]+)\/link$/
/** What the computer is told by the end of its link. */
const [ASLEEP, ENDED] = [4001, 4002]

const REASONS: Readonly<Record<string, string>> = {
  'not-lent': 'Your computer doesn’t lend me that.',
  'no-chrome': 'No such browser runs on your computer.',
  busy: 'All browsers on your computer are in use.',
}

interface Link {
  readonly line: Line
  readonly mux: LinkMux
}

/** The lines by which this place's browsers reach what its person's computers lend it. */
export function createLentLinks(computers: Pick<LentComputers, 'known' | 'newest'>) {
  const links = new Map<string, Link>()

  function open(target: StreamTarget) {
    const computer = computers.newest()
    if (!computer) throw new Error('No computer is lent to this place.')
    const link = links.get(computer.id)
    if (!link) throw new Error(`${computer.name} has no line to this place now.`)
    return link.mux.open(target)
  }

  return {
    /** Takes a computer's link, from its owner alone. Answers whether the request was for one. */
    take(request: IncomingMessage, socket: Duplex, { caller, power }: { caller: Caller; power: Power }): boolean {
      const { headers, url = '' } = request
      const [, id] = PATH.exec(url) ?? []
      if (!id) return false
      const isKnown = computers.known(id, String(headers['x-kiv-computer-secret'])) !== undefined
      if (caller.role !== 'owner' || !isKnown || power.state() !== 'awake') {
        socket.end(`HTTP/1.1 ${power.state() === 'awake' ? '403 Forbidden' : '503 Service Unavailable'}\r\n\r\n`)
        return true
      }
      const line = takeWebSocket(request, socket, (message) => {
        if (message === '{"t":"ping"}') line.send('{"t":"pong"}')
        else mux.receive(message)
      })
      const mux = createLinkMux({ send: line.send })
      const link = { line, mux }
      links.set(id, link)
      socket.on('close', () => {
        mux.close()
        if (links.get(id) === link) links.delete(id)
      })
      line.send(JSON.stringify({ t: 'hello', seenAs: request.socket.remoteAddress }))
      return true
    },
    /** A computer isn't lent any more. */
    end: (id: string) => links.get(id)?.line.close(ENDED),
    sleep() {
      for (const { line } of links.values()) line.close(ASLEEP)
    },

    /** Connects to a site by way of the person's computer. */
    async openSite(site: Site): Promise<StreamAnswer> {
      const opened = await open(site)
      if ('gone' in opened) return { failed: 'unreachable' }
      if (!('join' in opened)) return opened
      const [socket, far] = duplexPair()
      socket.on('close', () => far.destroy())
      far.on('close', () => socket.destroy())
      opened.join(far)
      return { socket }
    },

    /** A port of this machine, good for one connection, that leads to a browser there. */
    async browserPort(target: StreamTarget): Promise<number> {
      const opened = await open(target)
      if (!('join' in opened)) {
        const reason = Object.values(opened)[0]
        throw new Error(REASONS[reason] ?? 'That browser can’t be reached now.')
      }
      const server = createServer((program) => {
        server.close()
        opened.join(program)
      })
      server.listen(0, '127.0.0.1')
      await once(server, 'listening')
      return (server.address() as AddressInfo).port
    },
  }
}
export type LentLinks = ReturnType<typeof createLentLinks>
