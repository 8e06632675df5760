import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { PassThrough } from 'node:stream'
import { createServer, type Server } from 'node:tls'
import type { Certificate } from '../certificates.ts'
import { type Clock, wait } from '../clock.ts'
import type { Control } from '../control.ts'
import { digest } from '../digest.ts'
import { type Answer, inPlaceOf, refused } from '../http.ts'
import type { Random } from '../random.ts'
import type { Installation, Installations } from './installations.ts'

/** What makes an address one that others trust. */
export interface Authority {
  certify(host: string): Promise<Certificate>
  text(): string
}

/** Where a computer takes what comes by its address. */
const GATEWAY = { host: '127.0.0.1', port: 8812 }
/** A connector that was just ended may still seem to be there. */
const LAST_WORD_MS = 500

/**
 * The addresses by which phones reach computers. Each answers as long as its installation has it, and passes everything
 * on while a connector with its token holds a line here. A test's wish for "ADDRESS" is about new connections there.
 */
export function openAddresses({
  installations,
  control,
  clock,
  random,
  authority,
  origin,
}: {
  installations: Installations
  control: Control
  clock: Clock
  random: Random
  /** Without one, the addresses are there and answer nobody. */
  authority?: Authority | undefined
  origin(): string
}) {
  const servers = new Map<string, Server>()
  /** The lines of connectors, and whatever came by an address and isn't over. */
  const lines = new Map<string, Set<PassThrough>>()
  const callers = new Map<string, Set<Socket>>()

  const addresses = {
    async begin() {
      await Promise.all(installations.all().map((one) => one.endpoint === 'ready' && open(one)))
    },
    urlOf: ({ host, port }: Installation) => `https://${host}${port ? `:${port}` : ''}`,

    /** Gives the installation its address, with a new token for its connector. */
    async make(installation: Installation) {
      const secret = `kiv_connector_${random.secret()}`
      const { id } = installation
      installations.change(id, { endpoint: 'ready', connector: digest(secret) })
      endLines(id)
      await open(installation)
      const told = { origin: origin(), secret, trust: authority?.text() }
      return Buffer.from(JSON.stringify(told)).toString('base64url')
    },

    /** False when it is left half done: a connector still serves the address. */
    async remove({ id }: Installation): Promise<boolean> {
      if (lines.get(id)?.size) await wait(clock, LAST_WORD_MS)
      if (lines.get(id)?.size) {
        installations.change(id, { endpoint: 'deleting' })
        return false
      }
      installations.change(id, { endpoint: undefined, connector: undefined })
      await shut(id)
      return true
    },

    /** The installation is gone, and its connector with it. */
    async drop(id: string) {
      endLines(id)
      await shut(id)
    },

    /** What a connector holds on to: it never ends by itself. */
    line(id: string, gone: AbortSignal): PassThrough {
      const line = new PassThrough()
      const held = lines.get(id) ?? new Set()
      lines.set(id, held.add(line))
      gone.addEventListener('abort', () => {
        held.delete(line)
        if (!held.size) cutOff(id)
      })
      line.write('connected\n')
      return line
    },

    async close() {
      await Promise.all([...servers.keys()].map(shut))
    },
  }
  return addresses

  async function open({ id, host, port = 0 }: Installation) {
    if (!authority || servers.has(id)) return
    const server = createServer(await authority.certify(host), (caller) => void passOn(id, caller))
    servers.set(id, server)
    server.on('connection', (caller: Socket) => {
      const all = callers.get(id) ?? new Set()
      callers.set(id, all.add(caller))
      caller.once('close', () => all.delete(caller))
    })
    server.listen(port, host)
    await once(server, 'listening')
    const bound = server.address()
    if (bound && typeof bound === 'object') installations.change(id, { port: bound.port })
  }

  async function shut(id: string) {
    const server = servers.get(id)
    servers.delete(id)
    if (!server) return
    const closed = once(server, 'close')
    server.close()
    cutOff(id)
    await closed
  }

  function cutOff(id: string) {
    for (const caller of callers.get(id) ?? []) caller.destroy()
  }

  function endLines(id: string) {
    for (const line of lines.get(id) ?? []) line.end()
  }

  async function passOn(id: string, caller: Socket) {
    caller.on('error', () => caller.destroy())
    const gone = new AbortController()
    caller.once('close', () => gone.abort())
    const wish = control.wishFor('ADDRESS')
    if (wish?.after) await wait(clock, wish.after)
    const instead = wish && (await inPlaceOf(wish, gone.signal))
    if (instead) return answer(caller, instead)
    if (!lines.get(id)?.size) return answer(caller, refused(503, 'this computer isn’t connected'))

    const computer = connect(GATEWAY)
    computer.on('error', () => caller.destroy())
    computer.once('close', () => caller.destroy())
    caller.once('close', () => computer.destroy())
    caller.pipe(computer).pipe(caller)
  }
}
export type Addresses = ReturnType<typeof openAddresses>

/** Whatever was asked. */
function answer(caller: Socket, { status, headers, body }: Answer) {
  const lines = Object.entries({ ...headers, connection: 'close' }).map(([name, value]) => `${name}: ${value}\r\n`)
  caller.resume()
  caller.end(`HTTP/1.1 ${status} Instead\r\n${lines.join('')}\r\n${body}`)
}
