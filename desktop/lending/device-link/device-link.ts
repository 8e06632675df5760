import type { Duplex } from 'node:stream'
import type { OpenSocket } from '../../../platform/profiles.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import type { LinkNeeds } from '../loop/device-links.ts'
import type { BotBrowsers } from './bot-browsers.ts'
import type { ChromeDoor } from './chrome-door.ts'
import { createDeviceEgress, type EgressNeeds, type Site, type SiteEgress } from './egress.ts'
import { createLinkMux, type StreamAnswer, type StreamTarget } from './link-mux.ts'

const PING_MS = 10_000
const OPEN_MS = 15_000
const SILENT_MS = 25_000
/** Codes of an end that the other side didn't choose. */
const [STOPPED, BROKEN] = [1000, 1006]

interface LinkEnd {
  readonly code: number
  readonly reason: string
}

type About = Parameters<LinkNeeds['connect']>[0]

/**
 * Keeps one connection with a Cloud, over which its browsers reach what is lent here. Whatever the Cloud asks for is judged
 * here, by what is lent at that moment. Settles when it ends, and never fails.
 */
export function runDeviceLink(
  { url, account, headers, signal, lends, opened, visited, traffic }: About,
  {
    openSocket,
    egress,
    chrome,
    browsers,
    clock = realClock,
  }: {
    readonly openSocket: OpenSocket
    readonly egress: Omit<EgressNeeds, 'seenAs' | 'clock'>
    readonly chrome: ChromeDoor
    readonly browsers?: Pick<BotBrowsers, 'open'> | undefined
    readonly clock?: Clock
  },
): Promise<LinkEnd> {
  const { promise, resolve } = Promise.withResolvers<LinkEnd>()
  let connection: Awaited<ReturnType<OpenSocket>> | undefined
  let isOver = false
  let seenAs: string | undefined
  let heardAt = clock.now()
  let callOff = clock.after(OPEN_MS, () => end(BROKEN, 'timeout'))
  /** What pages of the bots' browsers reach. */
  const sites = new Set<Duplex>()
  const check = createDeviceEgress({ ...egress, seenAs: () => seenAs, clock })
  const mux = createLinkMux({ send: (frame) => connection?.socket.send(frame), accept, traffic, clock })
  const stop = () => end(STOPPED, 'stopped')
  /** For pages of the bots' browsers, which may outlive the link. */
  const fromBrowser: SiteEgress = {
    async open(site) {
      const isLent = () => !isOver && lends().botBrowser
      const answer: StreamAnswer = isLent() ? await check.open(site) : { refused: 'not-lent' }
      const { socket } = answer
      if (socket && !isLent()) {
        socket.destroy()
        return { refused: 'not-lent' }
      }
      if (socket) {
        sites.add(socket)
        socket.on('close', () => sites.delete(socket))
      }
      note(site, answer)
      return answer
    },
  }

  if (signal.aborted) stop()
  else signal.addEventListener('abort', stop, { once: true })
  if (!isOver)
    openSocket(url, headers).then(
      (made) => {
        connection = made
        if (isOver) return made.end()
        const { socket } = made
        socket.binaryType = 'arraybuffer'
        socket.onopen = begin
        socket.onmessage = ({ data }) => hear(data)
        socket.onerror = () => {}
        socket.onclose = ({ code, reason }) => end(code, reason)
      },
      () => end(BROKEN, ''),
    )
  return promise

  function begin() {
    callOff()
    heardAt = clock.now()
    opened()
    tick()
  }

  function tick() {
    callOff = clock.after(PING_MS, () => {
      if (clock.now() - heardAt > SILENT_MS) return end(BROKEN, 'silent')
      connection?.socket.send(JSON.stringify({ t: 'ping' }))
      tick()
    })
  }

  function hear(data: string | ArrayBuffer) {
    if (isOver) return
    heardAt = clock.now()
    const greeting = typeof data === 'string' ? greetingIn(data) : undefined
    if (greeting) seenAs = typeof greeting.seenAs === 'string' ? greeting.seenAs : undefined
    else mux.receive(data)
  }

  function end(code: number, reason: string) {
    if (isOver) return
    isOver = true
    callOff()
    signal.removeEventListener('abort', stop)
    mux.close()
    for (const site of sites) site.destroy()
    connection?.end()
    resolve({ code, reason })
  }

  async function accept(target: StreamTarget): Promise<StreamAnswer> {
    const lent = lends()
    if ('chrome' in target) {
      const answer: StreamAnswer = lent.chrome ? await chrome.open() : { refused: 'not-lent' }
      note({}, answer)
      return answer
    }
    if ('browser' in target) {
      if (!lent.botBrowser || !browsers) return { refused: 'not-lent' }
      return browsers.open(target.browser, fromBrowser, account)
    }
    const answer: StreamAnswer = lent.internet ? await check.open(target) : { refused: 'not-lent' }
    note(target, answer)
    return answer
  }

  /** What merely failed is nothing that the person lent or refused. */
  function note({ host }: Partial<Site>, { refused, failed }: StreamAnswer) {
    if (failed === undefined && !isOver) visited({ host: host === undefined ? undefined : String(host), refused })
  }
}

function greetingIn(text: string) {
  try {
    const frame = JSON.parse(text)
    return isRecord(frame) && frame.t === 'hello' ? frame : undefined
  } catch {
    return undefined
  }
}
