import type { Readable, Writable } from 'node:stream'
import { CommandError, type Session } from './session.ts'

interface Waiting {
  readonly session: string
  readonly method: string
  settle(result: never): void
  fail(error: Error): void
}

interface Message {
  id?: number
  method?: string
  params?: object
  result?: never
  error?: { message: string; code: number }
  sessionId?: string
}

/** Speaks the engine's protocol over a pipe: JSON messages, each ended by a zero byte. */
export function connectEngine({
  input,
  output,
  longest = 2 ** 28,
  log,
}: {
  input: Writable
  output: Readable
  /** Bytes of a message, more than pictures take. A page could say so much that no text holds it, and end the app. */
  longest?: number
  log: (line: string) => void
}): { readonly root: Session; end(): void } {
  const waiting = new Map<number, Waiting>()
  const sessions = new Map<string, Ears>()
  const root = open('')
  let lastId = 0
  let pieces: Buffer[] = []
  let size = 0

  input.on('error', () => endAll())
  output.on('error', () => endAll())
  output.on('close', () => endAll())
  output.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      add(chunk.subarray(from, end))
      const message = size > longest ? tooLong(pieces) : JSON.parse(Buffer.concat(pieces).toString())
      pieces = []
      size = 0
      from = end + 1
      receive(message)
    }
    if (from < chunk.length) add(chunk.subarray(from))
  })

  return { root: root.session, end: endAll }

  /** Of one that is too long, the beginning is enough. */
  function add(piece: Buffer) {
    size += piece.length
    if (size <= longest || !pieces.length) pieces.push(piece)
  }

  function receive(message: Message) {
    if (message.id !== undefined) return answer(message.id, message)
    const ears = sessions.get(message.sessionId ?? '')
    if (!ears || !message.method) return
    ears.hear(message.method, message.params ?? {})
    if (message.method === 'Target.detachedFromTarget') end((message.params as { sessionId: string }).sessionId)
  }

  function answer(id: number, { result, error }: Message) {
    const call = waiting.get(id)
    waiting.delete(id)
    if (error) call?.fail(new CommandError(error.message, error.code))
    else call?.settle(result as never)
  }

  function end(id: string) {
    const ears = sessions.get(id)
    if (!ears) return
    sessions.delete(id)
    for (const [number, call] of waiting) {
      if (call.session !== id) continue
      waiting.delete(number)
      call.fail(new CommandError(`${call.method}: the page is gone`, -32001))
    }
    ears.end()
  }

  function endAll() {
    for (const id of [...sessions.keys()].reverse()) end(id)
  }

  /** Whoever heard this session, or one below it, hears that it ended. The engine doesn't. */
  function leave(id: string) {
    for (const [child, { above }] of sessions) if (above === id) leave(child)
    end(id)
  }

  function open(id: string, above?: string): Ears {
    const known = sessions.get(id)
    if (known) return known
    const ears = createEars(log)
    const session = {
      id,
      send: (method: string, params: object = {}) => {
        const answered = new Promise((settle, fail) => {
          if (sessions.get(id) !== opened) return fail(new CommandError(`${method}: the page is gone`, -32001))
          lastId += 1
          waiting.set(lastId, { session: id, method, settle, fail })
          input.write(
            `${JSON.stringify(id ? { id: lastId, sessionId: id, method, params } : { id: lastId, method, params })}\0`,
          )
        })
        answered.catch(() => {})
        ears.sent(answered)
        return answered
      },
      on: ears.on,
      onAny: ears.onAny,
      onSend: ears.onSend,
      below: (child: string) => open(child, id).session,
      leave() {
        leave(id)
        return open(id, above).session
      },
      ended: () => sessions.get(id) !== opened,
      onEnd: ears.onEnd,
    }
    const opened: Ears = { ...ears, above, session: session as unknown as Session }
    sessions.set(id, opened)
    return opened
  }
}

/** Whoever waits for it hears that it failed; an event is let go of. */
function tooLong(pieces: readonly Buffer[]): Message {
  const [, id] = /^{"id":(\d+)/.exec(Buffer.concat(pieces, 30).toString()) ?? []
  return id ? { id: Number(id), error: { message: 'the answer is too long', code: 0 } } : {}
}

interface Ears extends ReturnType<typeof createEars> {
  /** The session that it was opened below. */
  readonly above: string | undefined
  readonly session: Session
}

function createEars(log: (line: string) => void) {
  const byMethod = new Map<string, Set<(params: object) => void>>()
  const any = new Set<(method: string, params: object) => void>()
  const atSend = new Set<(answered: Promise<unknown>) => void>()
  const atEnd = new Set<() => void>()

  /** Pages have a hand in what the engine says: whoever can't make sense of it, now or later, doesn't end the app. */
  const guarded = async (what: string, run: () => unknown) => {
    try {
      await run()
    } catch (error) {
      log(`engine ${what}: ${error instanceof Error ? error.stack : error}`)
    }
  }

  return {
    hear(method: string, params: object) {
      for (const run of any) guarded(method, () => run(method, params))
      for (const run of byMethod.get(method) ?? []) guarded(method, () => run(params))
    },
    sent(answered: Promise<unknown>) {
      for (const run of atSend) run(answered)
    },
    end() {
      for (const run of atEnd) guarded('end', run)
      byMethod.clear()
      any.clear()
      atSend.clear()
      atEnd.clear()
    },
    on(method: string, run: (params: object) => void) {
      const runs = byMethod.get(method) ?? new Set()
      byMethod.set(method, runs.add(run))
      return () => void runs.delete(run)
    },
    onAny(run: (method: string, params: object) => void) {
      any.add(run)
      return () => void any.delete(run)
    },
    onSend(run: (answered: Promise<unknown>) => void) {
      atSend.add(run)
      return () => void atSend.delete(run)
    },
    onEnd(run: () => void) {
      atEnd.add(run)
      return () => void atEnd.delete(run)
    },
  }
}
