import type { Socket } from 'node:net'
import { Duplex } from 'node:stream'
import type { DrivenBrowser } from '../jobs/mcp/own-ports.ts'
import { rewriteHandshake } from './handshake.ts'

const MOST_HEAD = 16_384
const HEAD_END = '\r\n\r\n'
const REFUSAL = 'HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n'

type Done = (error?: Error | null) => void

/**
 * Stands between a browser and whoever drives it from elsewhere. The browser hears nothing before the whole head of a request
 * was accepted, and nothing more until it has agreed: a second request behind the first would go past the guard.
 */
export function guardBrowser(browser: Socket, target: DrivenBrowser): Duplex {
  let state: 'head' | 'awaiting' | 'open' | 'refused' = 'head'
  let asked = Buffer.alloc(0)
  let answered = Buffer.alloc(0)
  /** What came behind the head. Whoever sends it waits. */
  let held: { readonly bytes: Buffer; readonly done: Done } | undefined

  const guard = new Duplex({
    read: () => void browser.resume(),
    write(bytes: Buffer, _encoding, done) {
      if (state === 'head') readHead(bytes, done)
      else if (state === 'awaiting') held = { bytes, done }
      else if (state === 'open') browser.write(bytes, done)
      else done()
    },
    final(done) {
      if (state === 'head') refuse()
      else if (!browser.destroyed) browser.end()
      done()
    },
    destroy(error, done) {
      browser.destroy()
      held?.done(error)
      done(error)
    },
  })
  // Both sides end together, also where whoever has it lets one of them stay open.
  guard.on('end', () => guard.end())

  browser.on('data', (bytes: Buffer) => {
    if (state === 'open') return pass(bytes)
    answered = Buffer.concat([answered, bytes])
    const line = answered.indexOf('\r\n')
    if (line < 0 && answered.length <= MOST_HEAD) return
    if (!answered.subarray(0, Math.max(line, 0)).toString('latin1').startsWith('HTTP/1.1 101')) return refuse(answered)
    state = 'open'
    if (held) browser.write(held.bytes, held.done)
    held = undefined
    pass(answered)
  })
  browser.on('end', () => {
    if (state === 'awaiting') refuse(answered)
    else if (state !== 'refused') guard.push(null)
  })
  browser.on('error', (error) => guard.destroy(error))
  browser.on('close', () => {
    if (!browser.readableEnded) guard.destroy()
  })
  return guard

  function pass(bytes: Buffer) {
    if (!guard.push(bytes)) browser.pause()
  }

  function readHead(bytes: Buffer, done: Done) {
    asked = Buffer.concat([asked, bytes])
    const end = asked.indexOf(HEAD_END)
    if (end < 0) {
      if (asked.length > MOST_HEAD) guard.destroy()
      return done()
    }
    const head = end <= MOST_HEAD ? rewriteHandshake(asked.toString('latin1', 0, end), target) : undefined
    if (!head) {
      refuse(REFUSAL)
      return done()
    }
    state = 'awaiting'
    const behind = asked.subarray(end + HEAD_END.length)
    if (behind.length > 0) held = { bytes: behind, done }
    browser.write(head, 'latin1', behind.length > 0 ? undefined : done)
  }

  /** Lets go of the browser, whose end must not cut the answer short. */
  function refuse(answer: string | Buffer = '') {
    state = 'refused'
    browser.removeAllListeners()
    browser.on('error', () => {})
    browser.destroy()
    held?.done()
    held = undefined
    if (answer.length > 0) guard.push(answer, 'latin1')
    guard.push(null)
    setImmediate(() => guard.end())
  }
}
