import type { IncomingMessage } from 'node:http'
import { isIP, type LookupFunction } from 'node:net'
import type { Clock } from '../../../ground/clock.ts'
import { isRecord } from '../../../ground/forms.ts'
import { readLines } from '../../../ground/lines.ts'
import type { Asked } from '../programs/json-lines.ts'
import { ForeignWords, Refusal } from '../refusal.ts'
import type { AddressServer } from './mcp-server.ts'
import { ANSWER_LIMIT, ForgottenSession, PROTOCOL, type Speaks } from './mcp-servers.ts'

const NOTICE_MS = 10_000

/** This computer, whatever a resolver says of its name. */
const HERE = ['127.0.0.1', '::1']

/** Speaks with an MCP server that listens on this computer. No proxy, no cookie and no redirect has a part in it. */
export function reachAddressServer({ name, url, headers, addresses = HERE }: AddressServer, clock: Clock): Speaks {
  const { host, protocol: scheme } = new URL(url)
  // Imported by their names, they load a second HTTP client.
  const { request } = process.getBuiltinModule(scheme === 'https:' ? 'node:https' : 'node:http')
  const silent = () => new Refusal(`${name} is not answering at ${host} on this computer`)
  const lookUp: LookupFunction = (_, { all }, found) => {
    const here = addresses.map((address) => ({ address, family: isIP(address) }))
    if (all) found(null, here)
    else found(null, here[0]?.address ?? '', here[0]?.family)
  }
  let session: string | undefined
  let protocol: string | undefined
  let count = 0

  function begin(length: number) {
    try {
      const sending = request(url, { method: 'POST', agent: false, lookup: lookUp })
      const sent: Record<string, string> = {
        ...headers,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
        'content-length': String(length),
        ...(session && { 'mcp-session-id': session }),
        ...(protocol && { 'mcp-protocol-version': protocol }),
      }
      for (const [header, value] of Object.entries(sent)) sending.setHeader(header, value)
      sending.removeHeader('transfer-encoding')
      return sending
    } catch {
      throw silent() // Node.js quotes what it refuses.
    }
  }

  /** Sends a message, and reads what comes back until `read` has what it wants of it. */
  async function post<Read>(
    message: object,
    { limitMs, signal }: Asked,
    read: (answer: IncomingMessage) => Promise<Read>,
  ): Promise<Read> {
    const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }))
    const sending = begin(body.length)
    const { promise, resolve, reject } = Promise.withResolvers<Read>()
    const stop = () => reject(new Refusal('The requesting turn ended'))
    const callOff = clock.after(limitMs, () => reject(new Refusal(`${name} did not answer in time`)))
    signal?.addEventListener('abort', stop)
    if (signal?.aborted) stop()
    sending.on('error', () => reject(silent()))
    sending.on('response', (answer) => {
      answer.on('error', () => reject(silent()))
      const given = answer.headers['mcp-session-id']
      if (given) session = String(given)
      read(answer).then(resolve, reject)
    })
    sending.end(body)
    return promise.finally(() => {
      callOff()
      signal?.removeEventListener('abort', stop)
      sending.destroy()
    })
  }

  function refuse(status: number) {
    if (status >= 300 && status < 400) throw silent()
    if (status === 404 && session) {
      session = undefined
      protocol = undefined
      throw new ForgottenSession(`${name} forgot its session`)
    }
    if (status === 401 || status === 403) throw new Refusal(`${name} refused its saved keys (HTTP ${status})`)
    throw new Refusal(`${name} answered HTTP ${status}`)
  }

  return {
    async ask(method, params, asked) {
      const id = ++count
      const reply = await post({ id, method, params }, asked, async (answer) => {
        const { statusCode: status = 0 } = answer
        if (status < 200 || status > 299) refuse(status)
        return replyIn(answer, { id, name })
      })
      if (reply.error !== undefined)
        throw new ForeignWords(String(Object(reply.error).message || `${name} refused the request`))
      if (method === 'initialize') {
        const { protocolVersion: version } = Object(reply.result)
        protocol = typeof version === 'string' ? version : PROTOCOL
      }
      return reply.result
    },
    tell: (method) => void post({ method }, { limitMs: NOTICE_MS }, async () => {}).catch(() => {}),
    isOver: () => false,
    end() {
      session = undefined
    },
  }
}

type Reply = Readonly<Record<string, unknown>>

/** The answer to a request, in a body that may tell other things before it. */
function replyIn(answer: IncomingMessage, { id, name }: { id: number; name: string }): Promise<Reply> {
  const { promise, resolve, reject } = Promise.withResolvers<Reply>()
  const refuse = (why: string) => reject(new Refusal(`${name} ${why}`))
  const isReply = (one: unknown): one is Reply => isRecord(one) && one.id === id && !('method' in one)
  const isStream = /text\/event-stream/i.test(answer.headers['content-type'] ?? '')
  const pieces: Buffer[] = []
  let size = 0
  let data: string[] = []

  function counted(bytes: number) {
    size += bytes
    if (size > ANSWER_LIMIT) refuse(`answered with more than ${ANSWER_LIMIT} bytes`)
  }
  /** Answers whether it was JSON. */
  function look(text: string): boolean {
    try {
      const said: unknown = JSON.parse(text)
      const reply = [said].flat().find(isReply)
      if (reply) resolve(reply)
      return true
    } catch {
      return false
    }
  }

  if (isStream)
    readLines(
      answer,
      (line) => {
        const text = line.replace(/\r$/, '')
        if (text.startsWith('data:')) data.push(text.slice('data:'.length).trimStart())
        if (text) return
        look(data.join('\n'))
        data = []
      },
      counted,
    )
  else
    answer.on('data', (piece: Buffer) => {
      counted(piece.length)
      pieces.push(piece)
    })
  answer.on('end', () => {
    if (size === 0) refuse('sent an empty answer')
    if (isStream) return refuse('ended its answer without a reply')
    refuse(look(Buffer.concat(pieces).toString()) ? 'sent no reply to the request' : 'sent an answer that is not JSON')
  })
  return promise
}
