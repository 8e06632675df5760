import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Certificate } from './certificates.ts'
import type { Handler } from './http.ts'
import type { AcceptSocket } from './sockets.ts'

export interface Address {
  readonly host: string
  /** 0 for any that is free. */
  readonly port: number
  /** Without one, plain http. */
  readonly certificate?: Certificate | undefined
}

/** Answers at an address. Fails when somebody else has it. */
export async function listen(handle: Handler, { host, port, certificate }: Address, accept?: AcceptSocket) {
  const answer = (request: IncomingMessage, response: ServerResponse) =>
    void respond(handle, request, response).catch(() => response.destroy())
  // Loaded only where it is needed: this computer's server starts sooner without it.
  const secure = certificate && (await import('node:https'))
  const server = secure ? secure.createServer(certificate, answer) : createServer(answer)
  // All that bots did elsewhere comes home in one request, which takes a slow disk more than the usual five minutes.
  server.requestTimeout = 0
  if (accept) server.on('upgrade', accept)
  // The server itself forgets those that are still agreeing on their encryption, and would then wait for them for ever.
  const callers = new Set<Socket>()
  server.on('connection', (caller: Socket) => {
    callers.add(caller)
    caller.once('close', () => callers.delete(caller))
  })
  server.listen(port, host)
  await once(server, 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    /** Takes nobody any more, and ends whatever still waits. */
    async close() {
      const closed = once(server, 'close')
      server.close()
      for (const caller of callers) caller.destroy()
      await closed
    },
  }
}

async function respond(handle: Handler, request: IncomingMessage, response: ServerResponse) {
  const { method = 'GET', url = '/', headers } = request
  const gone = new AbortController()
  response.on('close', () => gone.abort())
  const from = request.socket.remoteAddress
  const answer = await handle({ method, url, headers, from, body: request, gone: gone.signal })
  if (answer.fate === 'lost') return void request.socket.destroy()

  if (answer.body instanceof Readable) {
    response.writeHead(answer.status, answer.headers)
    return pipeline(answer.body, response)
  }
  const body = Buffer.from(answer.body)
  response.writeHead(answer.status, { ...answer.headers, 'content-length': body.length })
  if (answer.fate === 'whole') return void response.end(method === 'HEAD' ? '' : body)
  response.write(body.subarray(0, body.length / 2), () => request.socket.destroy())
}
