import type { Duplex } from 'node:stream'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import { createInflow } from './inflow.ts'

/** How much of a stream may be on its way, or wait for a slow socket at the other end. */
const WINDOW = 262_144
const MOST_IN_FRAME = 65_536
const MOST_STREAMS = 128
const OPEN_MS = 20_000
const LAST_ID = 2 ** 32 - 1
/** A data frame begins with its stream's id. */
const ID_BYTES = 4

/** What a stream leads to: a site, the person's own browser, or the bots' browser of this name. */
export type StreamTarget =
  { readonly host: unknown; readonly port: unknown } | { readonly chrome: true } | { readonly browser: string }

/** What became of it. `refused` says which rule forbids it, `failed` why it didn't work. */
export type StreamAnswer =
  | { readonly socket: Duplex; readonly refused?: undefined; readonly failed?: undefined }
  | { readonly refused: string; readonly socket?: undefined; readonly failed?: undefined }
  | { readonly failed: string; readonly socket?: undefined; readonly refused?: undefined }

/** What whoever opens a stream gets. `gone`: the link has ended, or says nothing. */
export type Opened =
  | {
      /** Joins it to a socket here. `early` came from there before. */
      join(socket: Duplex, early?: readonly Uint8Array[]): void
      cancel(): void
    }
  | { readonly refused: string }
  | { readonly failed: string }
  | { readonly gone: true }

interface Stream {
  readonly id: number
  readonly inflow: ReturnType<typeof createInflow>
  socket?: Duplex
  /** From the socket, not sent yet. */
  readonly pending: Buffer[]
  /** How many bytes may still be sent. */
  room: number
  /** Bytes that came, those that the socket took, and those for which room was given back. */
  received: number
  taken: number
  credited: number
  /** The socket has nothing more to say. */
  hasEnded: boolean
  hasToldEnd: boolean
  /** The other end has forgotten it. */
  isLeft: boolean
  /** While it waits to be opened. */
  answer?: ((opened: Opened) => void) | undefined
}

/** Both ends of a link over which many connections go at once. Whoever has `accept` connects what the other end opens. */
export function createLinkMux({
  send,
  accept,
  traffic = () => {},
  most = MOST_STREAMS,
  clock = realClock,
}: {
  /** One message. */
  send(frame: string | Uint8Array<ArrayBuffer>): void
  readonly accept?: (target: StreamTarget) => Promise<StreamAnswer>
  /** Told whenever bytes pass. */
  readonly traffic?: () => void
  readonly most?: number
  readonly clock?: Clock
}) {
  const streams = new Map<number, Stream>()
  let nextId = 1
  let isClosed = false

  const isHeld = (stream: Stream) => streams.get(stream.id) === stream
  const tell = (frame: object) => send(JSON.stringify(frame))

  function add(id: number, answer?: Stream['answer']): Stream {
    const stream: Stream = {
      ...{ id, pending: [], room: WINDOW, received: 0, taken: 0, credited: 0, answer },
      ...{ hasEnded: false, hasToldEnd: false, isLeft: false },
      inflow: createInflow((bytes) => {
        stream.taken += bytes
        const free = stream.taken - stream.credited
        if (free < WINDOW / 4 || !isHeld(stream) || stream.isLeft) return
        stream.credited = stream.taken
        tell({ t: 'credit', id, bytes: free })
      }),
    }
    streams.set(id, stream)
    return stream
  }

  function forget(stream: Stream, { tells }: { readonly tells: boolean }) {
    if (!isHeld(stream)) return
    streams.delete(stream.id)
    if (tells && !stream.isLeft) tell({ t: 'close', id: stream.id })
    stream.answer?.({ failed: 'refused' })
    stream.socket?.destroy()
  }

  /** Sends what the socket said, as far as there is room for it. */
  function flush(stream: Stream) {
    const { id, pending, socket } = stream
    if (!isHeld(stream)) return
    while (pending[0] && stream.room > 0) {
      const bytes = pending[0].subarray(0, Math.min(stream.room, MOST_IN_FRAME))
      if (bytes.length === pending[0].length) pending.shift()
      else pending[0] = pending[0].subarray(bytes.length)
      stream.room -= bytes.length
      send(dataFrame(id, bytes))
      traffic()
    }
    if (pending.length > 0) return void socket?.pause()
    socket?.resume()
    if (!stream.hasEnded) return
    if (!stream.hasToldEnd) tell({ t: 'end', id })
    stream.hasToldEnd = true
    if (socket?.closed) forget(stream, { tells: true })
  }

  function join(stream: Stream, socket: Duplex, early: readonly Uint8Array[] = []) {
    if (!isHeld(stream) || socket.destroyed) {
      socket.destroy()
      return forget(stream, { tells: true })
    }
    stream.socket = socket
    socket.allowHalfOpen = true
    socket.on('data', (bytes: Buffer) => {
      if (stream.isLeft) return
      stream.pending.push(bytes)
      flush(stream)
    })
    socket.on('end', () => {
      stream.hasEnded = true
      if (!stream.isLeft) flush(stream)
    })
    socket.on('error', () => socket.destroy())
    socket.on('close', () => {
      // What it said before still waits for room.
      if (!stream.hasEnded || stream.pending.length === 0) forget(stream, { tells: true })
    })
    stream.inflow.join(socket)
    stream.pending.push(...early.filter(({ length }) => length > 0).map((bytes) => Buffer.from(bytes)))
    flush(stream)
  }

  async function admit(id: number, target: StreamTarget) {
    if (!accept || streams.has(id)) return
    if (streams.size >= most) return tell({ t: 'failed', id, reason: 'busy' })
    const stream = add(id)
    const { socket, refused, failed }: Partial<StreamAnswer> = (await accept(target).catch(() => undefined)) ?? {}
    if (!isHeld(stream)) return void socket?.destroy()
    if (socket) {
      tell({ t: 'opened', id })
      return join(stream, socket)
    }
    streams.delete(id)
    tell(refused ? { t: 'refused', id, reason: refused } : { t: 'failed', id, reason: failed || 'unreachable' })
  }

  /** What the other end says of a stream that is held here. */
  const said = new Map<unknown, (stream: Stream, frame: Readonly<Record<string, unknown>>) => void>([
    [
      'opened',
      (stream) => {
        stream.answer?.({
          join: (socket, early) => join(stream, socket, early),
          cancel: () => forget(stream, { tells: true }),
        })
        stream.answer = undefined
      },
    ],
    ['refused', (stream, { reason }) => settle(stream, { refused: String(reason) })],
    ['failed', (stream, { reason }) => settle(stream, { failed: String(reason) })],
    [
      'credit',
      (stream, { bytes }) => {
        if (!Number.isInteger(bytes) || Number(bytes) <= 0) return
        stream.room += Number(bytes)
        // Nobody can have taken more than was sent.
        if (stream.room > WINDOW) forget(stream, { tells: true })
        else flush(stream)
      },
    ],
    ['end', ({ inflow }) => inflow.end()],
    ['close', leave],
  ])

  function settle(stream: Stream, opened: Opened) {
    if (!stream.answer) return
    streams.delete(stream.id)
    stream.answer(opened)
  }

  /** The other end is done with it. The last that it said may still wait for a slow socket here. */
  function leave(stream: Stream) {
    const { socket, inflow } = stream
    if (!socket || !inflow.hasEnded() || socket.writableFinished || socket.destroyed)
      return forget(stream, { tells: false })
    stream.isLeft = true
    stream.pending.length = 0
    socket.resume()
    socket.once('finish', () => socket.destroy())
  }

  function take(frame: Uint8Array) {
    if (frame.length <= ID_BYTES) return
    const stream = streams.get(new DataView(frame.buffer, frame.byteOffset).getUint32(0))
    if (!stream || stream.answer) return
    const bytes = frame.subarray(ID_BYTES)
    stream.received += bytes.length
    if (stream.received - stream.credited > WINDOW) return forget(stream, { tells: true })
    traffic()
    stream.inflow.add(bytes)
  }

  function freeId(): number {
    let id = nextId
    while (streams.has(id)) id = after(id)
    nextId = after(id)
    return id
  }

  return {
    /** One message of the other end's. What makes no sense is ignored. */
    receive(message: string | ArrayBuffer | Uint8Array) {
      if (isClosed) return
      if (typeof message !== 'string') return take(message instanceof Uint8Array ? message : new Uint8Array(message))
      const frame = parsed(message)
      const { t, id } = frame
      if (!isId(id)) return
      if (t === 'open') return void admit(id, targetOf(frame))
      const stream = streams.get(id)
      if (stream) said.get(t)?.(stream, frame)
    },
    open(target: StreamTarget): Promise<Opened> {
      if (isClosed) return Promise.resolve({ gone: true })
      if (streams.size >= most) return Promise.resolve({ failed: 'busy' })
      return new Promise((done) => {
        const stream = add(freeId(), (opened) => {
          callOff()
          done(opened)
        })
        const callOff = clock.after(OPEN_MS, () => {
          done({ gone: true })
          forget(stream, { tells: true })
        })
        tell({ t: 'open', id: stream.id, ...target })
      })
    },
    size: () => streams.size,
    /** The link has ended, and all that went over it. */
    close() {
      isClosed = true
      const all = [...streams.values()]
      streams.clear()
      for (const { answer, socket } of all) {
        answer?.({ gone: true })
        socket?.destroy()
      }
    },
  }
}
export type LinkMux = ReturnType<typeof createLinkMux>

const isId = (id: unknown): id is number => Number.isInteger(id) && Number(id) >= 1 && Number(id) <= LAST_ID
const after = (id: number) => (id === LAST_ID ? 1 : id + 1)

function targetOf({ chrome, browser, host, port }: Readonly<Record<string, unknown>>): StreamTarget {
  if (chrome === true) return { chrome }
  return typeof browser === 'string' ? { browser } : { host, port }
}

function dataFrame(id: number, bytes: Uint8Array) {
  const frame = new Uint8Array(ID_BYTES + bytes.length)
  new DataView(frame.buffer).setUint32(0, id)
  frame.set(bytes, ID_BYTES)
  return frame
}

function parsed(text: string): Readonly<Record<string, unknown>> {
  try {
    const frame = JSON.parse(text)
    return isRecord(frame) ? frame : {}
  } catch {
    return {}
  }
}
