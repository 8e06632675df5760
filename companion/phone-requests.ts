import { readFileSync } from 'node:fs'
import { request as ask, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import { hostname } from 'node:os'
import { pipeline } from 'node:stream'
import { answerJson, readBody, refuse } from './answers.ts'
import type { Codes } from './codes.ts'
import type { Device, Devices } from './devices.ts'
import type { KeyAnswer } from './key-changes.ts'

/** What goes on to this computer's server, and what comes back. No cookie passes, either way. */
const THERE = ['accept', 'content-type', 'content-length', 'last-event-id', 'x-kiv-background']
const BACK = ['content-type', 'content-length', 'content-disposition', 'cache-control']
const PASSED_ON = /^\/(api|vps-viewer)\/|^\/\.well-known\/marlzelk\/environment$/
/** The page that is a phone to whoever tries this out. */
const PAGE: Readonly<Record<string, readonly [file: string, type: string]>> = {
  '/': ['phone.html', 'text/html; charset=utf-8'],
  '/phone.js': ['phone.js', 'text/javascript; charset=utf-8'],
  '/phone.css': ['phone.css', 'text/css; charset=utf-8'],
}
const POLICY = "default-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

const plain = (text: unknown, otherwise: string) =>
  (typeof text === 'string' &&
    text
      .replace(/\p{Cc}/gu, ' ')
      .trim()
      .slice(0, 80)) ||
  otherwise

/** Answers phones. Whoever has no token may only bring a code. */
export function phoneRequests({
  from,
  devices,
  codes,
  connected,
  saveKey,
  server,
  version,
}: {
  /** Whether they came by the network at home or from anywhere. */
  readonly from: 'near' | 'anywhere'
  readonly devices: Devices
  readonly codes: Codes
  /** How many answers each device waits for, or listens to. */
  readonly connected: Map<string, number>
  readonly saveKey: (patch: unknown) => Promise<KeyAnswer>
  readonly server: { readonly port: number; readonly token: () => string }
  readonly version: string | undefined
}): RequestListener {
  return async (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://phone')
    const route = `${request.method} ${pathname}`
    if (route === 'GET /api/health') return answerJson(response, 200, { app: 'marlzelk', version })
    if (route === 'POST /api/pair') return pair(request, response)
    if (!PASSED_ON.test(pathname)) return sendPage(pathname, response)

    const device = devices.of(request.headers.authorization?.replace(/^Bearer /, '') ?? '')
    if (!device) return refuse(response, 401, 'pair this device first')
    if (from === 'anywhere' && device.routes === 'local')
      return refuse(response, 403, 'this device may only come by the network at home')
    count(device, response)
    // Other settings can only be changed at the computer.
    if (/^(PUT|PATCH) \/api\/config$/.test(route)) {
      const { status, body } = await saveKey(await readBody(request))
      return answerJson(response, status, body)
    }
    passOn(request, response)
  }

  async function pair(request: IncomingMessage, response: ServerResponse) {
    const given = await readBody(request)
    if (devices.unreadable) return refuse(response, 503, 'This computer can’t read which devices it knows.')
    if (!codes.redeem(given?.code)) return refuse(response, 403, 'This code is wrong or too old.')
    const { deviceName, platform } = { ...given }
    try {
      const { device, token } = devices.add({
        name: plain(deviceName, 'A phone'),
        platform: plain(platform, 'unknown'),
      })
      answerJson(response, 200, { token, device: { id: device.id }, serverName: hostname() })
    } catch {
      refuse(response, 507, 'This computer can’t save who may come in.')
    }
  }

  function count({ id }: Device, response: ServerResponse) {
    connected.set(id, (connected.get(id) ?? 0) + 1)
    response.once('close', () => {
      const left = (connected.get(id) ?? 1) - 1
      if (left) connected.set(id, left)
      else connected.delete(id)
    })
  }

  function passOn(request: IncomingMessage, response: ServerResponse) {
    const headers = { ...only(THERE, request.headers), 'x-marlzelk-companion': server.token() }
    const { method, url: path } = request
    const asking = ask({ host: '127.0.0.1', port: server.port, method, path, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, only(BACK, answer.headers))
      response.flushHeaders()
      pipeline(answer, response, () => {})
    })
    asking.on('error', () => {
      if (response.headersSent) response.destroy()
      else refuse(response, 502, 'This computer’s bots can’t be reached now.')
    })
    response.once('close', () => asking.destroy())
    request.pipe(asking)
  }
}

function sendPage(path: string, response: ServerResponse) {
  const [file, type] = PAGE[path] ?? []
  if (!file) return refuse(response, 404, 'there is no such thing here')
  response.writeHead(200, { 'content-type': type, 'content-security-policy': POLICY, 'cache-control': 'no-cache' })
  response.end(readFileSync(new URL(`page/${file}`, import.meta.url)))
}

const only = (names: readonly string[], headers: IncomingMessage['headers']) =>
  Object.fromEntries(names.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]])))
