import { connect } from 'node:net'
import { realClock } from '../../../ground/clock.ts'
import { Trouble } from './reasons.ts'

const LIMIT_MS = 1_000
const MAX_REPLY = 256 * 1024
const LINE_END = 0x0a

export type AskDaemon = (socketPath: string, request: object) => Promise<unknown>

/** One line to the daemon, and its one line back. */
export const askDaemon: AskDaemon = (socketPath, request) => {
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  const connection = connect(socketPath, () => connection.write(`${JSON.stringify(request)}\n`))
  const callOff = realClock.after(LIMIT_MS, () => reject(new Trouble('handshakeTimeout')))
  let held = Buffer.alloc(0)
  connection.on('error', reject)
  connection.on('data', (part: Buffer) => {
    if (held.length + part.length > MAX_REPLY) return reject(new Trouble('handshakeTooLarge'))
    held = Buffer.concat([held, part])
    const end = held.indexOf(LINE_END)
    if (end < 0) return
    try {
      resolve(JSON.parse(held.toString('utf8', 0, end)))
    } catch {
      reject(new Trouble('handshakeInvalid'))
    }
  })
  return promise.finally(() => {
    callOff()
    connection.destroy()
  })
}
