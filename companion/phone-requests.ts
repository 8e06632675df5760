import { readFileSync } from 'node:fs'
import { request as ask, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http'
import { hostname } from 'node:os'
import { normalize } from 'node:path/posix'
import { pipeline } from 'node:stream'
import { answerJson, readBody, refuse } from './answers.ts'
import type { Codes } from './codes.ts'
import type { Device, Devices } from './devices.ts'
import type { Room } from './door.ts'
import type { KeyAnswer } from './key-changes.ts'
import type { Visits } from './visits.ts'

/** What goes on to this computer's server, and what comes back. No cookie passes, either way. */
const THERE = ['accept', 'content-type', 'content-length', 'last-event-id', 'x-kiv-background']
const BACK = ['content-type', 'content-length', 'content-disposition', 'cache-control']
const UPGRADES = [
  ...['upgrade', 'connection'],
  ...['key', 'version', 'protocol', 'extensions', 'accept'].map((name) => `sec-websocket-${name}`),
]
const PASSED_ON = /^\w+ \/((api|vps-viewer)\/|\.well-known\/marlzelk\/environment$)/
const SHOWS_DESKTOPS = /^\w+ \/vps-viewer\//
/** The app alone saves keys, and other settings can only be changed at the computer. */
const CHANGES_SETTINGS = /^(PUT|PATCH) \/api\/config\/?$/i
/** The page that is a phone to whoever tries this out. */
const PAGE: Readonly<Record<string, readonly [file: string, type: string]>> = {
  'GET /': ['phone.html', 'text/html; charset=utf-8'],
  'GET /phone.js': ['phone.js', 'text/javascript; charset=utf-8'],
  'GET /phone.css': ['phone.css', 'text/css; charset=utf-8'],
}
const POLICY = "default-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

const AWAY = 'This computer’s bots can’t be reached now.'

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
  name = hostname(),
  devices,
  codes,
  visits,
  saveKey,
  server,
  version,
}: {
  /** Whether they came by the network at home or from anywhere. */
  readonly from: 'near' | 'anywhere'
  /** This computer's. */
  readonly name?: string
  readonly devices: Devices
  readonly codes: Codes
  readonly visits: Visits
  readonly saveKey: (patch: unknown) => Promise<KeyAnswer>
  readonly server: { readonly port: number; readonly token: () => string }
  readonly version: string | undefined
}): Room {
  /** The device that asks, or why it may not. */
  function identify({ headers }: IncomingMessage, route: string): Device | readonly [status: number, why: string] {
    const device = devices.of(headers.authorization?.replace(/^Bearer /, '') ?? '')
    if (!device) return [401, 'pair this device first']
    if (from === 'anywhere' && device.routes === 'local')
      return [403, 'this device may only come by the network at home']
    const isKept = device.cloudDesktop === false && SHOWS_DESKTOPS.test(route)
    return isKept ? [403, 'this device may see no other desktops'] : device
  }

  return {
    async answer(request, response) {
      const route = routeOf(request)
      if (route === 'GET /api/health') return answerJson(response, 200, { app: 'marlzelk', version })
      if (route === 'POST /api/pair') return pair(request, response)
      if (!PASSED_ON.test(route)) return sendPage(route, response)

      const device = identify(request, route)
      if (!('id' in device)) return refuse(response, ...device)
      visits.add(device, response)
      if (!CHANGES_SETTINGS.test(route)) return passOn(request, response)
      const { status, body } = await saveKey(await readBody(request))
      answerJson(response, status, body)
    },

    /** Other desktops that this computer's server shows. */
    connect(request, socket) {
      socket.on('error', () => socket.destroy())
      const route = routeOf(request)
      const device = identify(request, route)
      if (!SHOWS_DESKTOPS.test(route) || !('id' in device)) return void socket.destroy()
      visits.add(device, socket)
      const asking = askServer(request, only(UPGRADES, request.headers))
      asking.on('upgrade', ({ headers }, there, first) => {
        if (socket.destroyed) return void there.destroy()
        const lines = Object.entries(only(UPGRADES, headers)).map(([name, value]) => `${name}: ${value}\r\n`)
        socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`)
        socket.write(first)
        pipeline(there, socket, there, () => {})
      })
      for (const end of ['error', 'response']) asking.on(end, () => socket.destroy())
      socket.once('close', () => asking.destroy())
      asking.end()
    },
  }

  async function pair(request: IncomingMessage, response: ServerResponse) {
    const { origin, host } = request.headers
    // Any website could have the person's browser guess.
    if (origin && URL.parse(origin)?.host !== host) return refuse(response, 403, 'not from another site')
    const given = await readBody(request)
    if (!codes.redeem(given?.code)) return refuse(response, 403, 'This code is wrong or too old.')
    const { deviceName, platform } = { ...given }
    try {
      const about = { name: plain(deviceName, 'A phone'), platform: plain(platform, 'unknown') }
      const { device, token } = devices.add(about)
      answerJson(response, 200, { token, device: { id: device.id }, serverName: name })
    } catch {
      refuse(response, 507, 'This computer can’t save who may come in.')
    }
  }

  function askServer({ method, url = '/' }: IncomingMessage, more: OutgoingHttpHeaders) {
    const { pathname, search } = new URL(url, 'http://phone')
    const headers = { ...more, 'x-marlzelk-companion': server.token() }
    return ask({ host: '127.0.0.1', port: server.port, method, path: pathname + search, headers })
  }

  function passOn(request: IncomingMessage, response: ServerResponse) {
    const asking = askServer(request, only(THERE, request.headers))
    asking.on('response', (answer) => {
      // The phone was shown out at this very moment.
      if (response.destroyed) return void answer.destroy()
      // It comes up, and doesn't know this program yet. A phone that heard that would take itself for removed.
      if (answer.statusCode === 401) {
        answer.resume()
        return refuse(response, 502, AWAY)
      }
      response.writeHead(answer.statusCode ?? 502, only(BACK, answer.headers))
      response.flushHeaders()
      pipeline(answer, response, () => {})
    })
    asking.on('error', () => {
      if (response.headersSent) response.destroy()
      else refuse(response, 502, AWAY)
    })
    response.once('close', () => asking.destroy())
    request.pipe(asking)
  }
}

/** What is asked for, however it is written. Nothing where one server may read it differently from another. */
function routeOf({ method, url = '/' }: IncomingMessage) {
  try {
    const path = decodeURIComponent(new URL(url, 'http://phone').pathname)
    return path === normalize(path) ? `${method} ${path}` : ''
  } catch {
    return ''
  }
}

function sendPage(route: string, response: ServerResponse) {
  const [file, type] = PAGE[route] ?? []
  if (!file) return refuse(response, 404, 'there is no such thing here')
  response.writeHead(200, { 'content-type': type, 'content-security-policy': POLICY, 'cache-control': 'no-cache' })
  response.end(readFileSync(new URL(`page/${file}`, import.meta.url)))
}

const only = (names: readonly string[], headers: IncomingMessage['headers']) =>
  Object.fromEntries(names.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]])))
