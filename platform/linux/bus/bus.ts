import type { Message, MessageBus } from 'dbus-native'
import type { Off } from '../../events.ts'

/** One interface of one object that a program on the bus offers. */
export interface Peer {
  readonly service: string
  readonly path: string
  readonly face: string
}

/** A connection to one of the desktop's message buses, opened by its first use and again after a loss. */
export interface Bus {
  /** Answers the reply's values. Fails within the limit, also without a bus; the first failure of a service is logged. */
  call(peer: Peer, member: string, signature?: string, values?: unknown[], limit?: number): Promise<unknown[]>
  property(peer: Peer, name: string): Promise<unknown>
  /** Whether a program holds this name now. */
  taken(name: string): Promise<boolean>
  /** Hears one signal, in order with the answers to calls. An empty service or path stands for any. */
  hear(peer: Peer, member: string, run: (values: unknown[]) => void): Off
  /** Told of the connection, and of each later one after a loss: what it sets up there is gone with the old one. */
  connected(setUp: (connection: MessageBus) => void): Off
  /** It answered in this run, and is gone. */
  lost(): boolean
  close(): Promise<void>
}

/** The bus itself. */
export const daemon: Peer = {
  service: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  face: 'org.freedesktop.DBus',
}
const callLimit = 5_000
const reopenPause = 1_000
const signal = 4
/** The largest message that counts on a bus with other users: each may send this app any, and large ones take seconds to read. */
const largestShared = 65_536

interface Ear {
  readonly peer: Peer
  readonly member: string
  readonly run: (values: unknown[]) => void
}

/** Where the person's own bus listens; undefined where there is none. */
export function sessionBusAddress(env: NodeJS.ProcessEnv): string | undefined {
  return env.DBUS_SESSION_BUS_ADDRESS || (env.XDG_RUNTIME_DIR ? `unix:path=${env.XDG_RUNTIME_DIR}/bus` : undefined)
}

export function systemBusAddress(env: NodeJS.ProcessEnv): string {
  return env.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket'
}

export function createBus({
  address,
  shared = false,
  lacks,
  log,
}: {
  address: string | undefined
  /** Other users' programs are on it, too. */
  shared?: boolean
  /** Told of services that were asked and aren't there, which is then no failure to log. */
  lacks?: (service: string) => void
  log: (line: string) => void
}): Bus {
  const setUps = new Set<(connection: MessageBus) => void>()
  const ears = new Set<Ear>()
  const logged = new Set<string>()
  let opening: Promise<MessageBus> | undefined
  let live: MessageBus | undefined
  /** The last connection that worked, once it has ended. */
  let ended: MessageBus | undefined
  let closed = false
  /** There is no bus, and so none of its services. */
  let isNowhere = false

  return { call, property, taken, hear, connected, lost, close }

  async function call(peer: Peer, member: string, signature = '', values: unknown[] = [], limit = callLimit) {
    const { service: destination, path, face } = peer
    const connection = await open().catch((error) => {
      if (isNowhere) lacks?.(destination)
      throw error
    })
    const message: Message = { destination, path, interface: face, member }
    if (signature) Object.assign(message, { signature, body: values })
    return new Promise<unknown[]>((settle, fail) => {
      connection.invoke(message, { timeout: limit }, (error, ...answer) => {
        if (!error) return settle(answer)
        if (lacks && (isMissing(error) || isNowhere)) lacks(destination)
        else if (!isLoss(error)) logOnce(destination, `${destination} ${member}: ${error.message}`)
        fail(error)
      })
    })
  }

  async function property(peer: Peer, name: string) {
    const properties = { ...peer, face: 'org.freedesktop.DBus.Properties' }
    const [value] = await call(properties, 'Get', 'ss', [peer.face, name])
    return value
  }

  async function taken(name: string) {
    const [owned] = await call(daemon, 'NameHasOwner', 's', [name]).catch(() => [false])
    return owned === true
  }

  function hear(peer: Peer, member: string, run: Ear['run']) {
    const wanted = { sender: peer.service, path: peer.path, interface: peer.face, member }
    const named = Object.entries(wanted).filter(([, value]) => value)
    const rule = ["type='signal'", ...named.map(([key, value]) => `${key}='${value}'`)].join(',')
    const ear = { peer, member, run }
    ears.add(ear)
    const off = connected((connection) => match(connection, 'AddMatch', rule))
    return () => {
      if (!ears.delete(ear)) return
      off()
      if (live) match(live, 'RemoveMatch', rule)
    }
  }

  function match(connection: MessageBus, how: 'AddMatch' | 'RemoveMatch', rule: string) {
    connection.invokeDbus({ member: how, signature: 's', body: [rule] }, (error) => {
      if (error && !isLoss(error)) logOnce(rule, `${how} ${rule}: ${error.message}`)
    })
  }

  function receive(message: Message) {
    if (message.type !== signal) return
    // The bus vouches for who sends what goes to all. To this app alone, anybody can send a signal in a service's name.
    if (shared && message.destination) return
    // Answers reach their callers through promises: a signal that came after one must not overtake it.
    setImmediate(() => {
      for (const ear of ears) {
        const { peer, member, run } = ear
        if (message.interface !== peer.face || message.member !== member) continue
        if (peer.path && message.path !== peer.path) continue
        try {
          run(message.body ?? [])
        } catch (error) {
          // Any program may send a signal of any shape.
          logOnce(member, `${peer.face} ${member}: ${(error as Error).message}`)
        }
      }
    })
  }

  function connected(setUp: (connection: MessageBus) => void) {
    setUps.add(setUp)
    if (live) setUp(live)
    else open().catch(() => {})
    return () => void setUps.delete(setUp)
  }

  function open() {
    opening ??= connect().catch((error) => {
      opening = undefined
      if (!closed) failed(error)
      throw error
    })
    return opening
  }

  function failed(error: Error) {
    isNowhere = lacks !== undefined && isMissing(error)
    if (!isNowhere) return logOnce('bus', `no desktop services: ${error.message}`)
    for (const { peer } of ears) lacks?.(peer.service)
  }

  async function connect() {
    const { createClient } = (await import('dbus-native')).default
    if (closed) throw new Error('the message bus is closed')
    if (!address) throw Object.assign(new Error('there is no message bus'), { code: 'ENOENT' })
    const limits = shared ? { maxMessageSize: largestShared } : {}
    live = createClient({ busAddress: address, returnBigInt: false, ...limits })
    live.connection.on('message', receive)
    live.connection.on('error', failed)
    // Any program may call with anything, and what the library can't read would end the app.
    live.connection.on('handlerError', (error) => logOnce('strange', `a message wasn't understood: ${error.message}`))
    // Calls fail with this already.
    live.connection.on('end', () => {
      if (live?.name !== undefined) ended = live
    })
    live.connection.on('close', () => {
      const worked = live?.name !== undefined
      live = undefined
      opening = undefined
      // Whoever waits for signals makes no next call. One try: a bus that is gone for good is left alone.
      if (worked && setUps.size && !closed) setTimeout(() => open().catch(() => {}), reopenPause).unref()
    })
    for (const setUp of setUps) setUp(live)
    return live
  }

  function lost() {
    return ended !== undefined && (live === ended || live?.name === undefined)
  }

  async function close() {
    closed = true
    if (!live) return
    // A bus that hangs wouldn't see the farewell through.
    const { stream } = live.connection
    const limit = setTimeout(() => stream.destroy(), 500)
    await live.close()
    clearTimeout(limit)
  }

  function logOnce(about: string, line: string) {
    if (logged.has(about)) return
    logged.add(about)
    log(line)
  }
}

/** A lost connection fails every call on it, and is logged once by itself. */
const isLoss = (error: Error) => 'code' in error && error.code === 'ECONNCLOSED'
/** The service, or the whole bus. */
const isMissing = (error: Error & { readonly code?: unknown; readonly dbusName?: string }) =>
  error.code === 'ENOENT' || error.dbusName === 'org.freedesktop.DBus.Error.ServiceUnknown'
