import { spawn } from 'node:child_process'
import { realClock } from '../../../ground/clock.ts'
import { Trouble } from './reasons.ts'

const LIMIT_MS = 8_000
const MAX_OUTPUT = 512 * 1024

interface CommandResult {
  /** None when a signal ended it. */
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string
}
export type RunDriver = (path: string, args: readonly string[], env: Record<string, string>) => Promise<CommandResult>

/** Runs one of the driver's short commands. How it exits is for the caller to judge. */
export const runDriver: RunDriver = (path, args, env) => {
  const { promise, resolve, reject } = Promise.withResolvers<CommandResult>()
  const child = spawn(path, args, { env, stdio: ['ignore', 'pipe', 'pipe'] })
  let size = 0
  /** At once: what it has started itself may hold its output open. */
  const giveUp = (why: Trouble) => {
    reject(why)
    child.kill('SIGKILL')
    child.stdout.destroy()
    child.stderr.destroy()
  }
  const collect = (output: NodeJS.ReadableStream) => {
    const parts: Buffer[] = []
    output.on('data', (part: Buffer) => {
      size += part.length
      if (size > MAX_OUTPUT) giveUp(new Trouble('tooLarge'))
      else parts.push(part)
    })
    return () => Buffer.concat(parts).toString()
  }
  const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)]
  const callOff = realClock.after(LIMIT_MS, () => giveUp(new Trouble('timeout', {}, { timeoutMs: LIMIT_MS })))
  child.on('error', (error) => {
    callOff()
    reject(new Trouble('spawn', { why: error.message }))
  })
  child.on('close', (exitCode) => {
    callOff()
    resolve({ exitCode, stdout: stdout(), stderr: stderr() })
  })
  return promise
}
