import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { asArguments, type Guarded, minimalEnvironment } from './guardian.ts'

const ENTRY = fileURLToPath(new URL('guardian-main.ts', import.meta.url))
const [END_MS, TERM_MS] = [1_500, 500]

interface Guardian {
  /** Fires once it has ended. */
  readonly gone: AbortSignal
  /** Asks it to end, and waits for that, but not for ever. Only the guardian may end the connector, so it is never killed. */
  end(): Promise<void>
}
export type StartGuardian = (guarded: Guarded) => Guardian

/** Starts the program that watches over the connector. It ends with this app, however that comes: it hears its input close. */
export function startGuardian(guarded: Guarded, { clock = realClock }: { clock?: Clock } = {}): Guardian {
  const child = spawn(process.execPath, [ENTRY, ...asArguments(guarded)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: minimalEnvironment(process.env),
    windowsHide: true,
  })
  const ended = Promise.withResolvers<void>()
  const gone = new AbortController()
  const settle = () => {
    gone.abort()
    ended.resolve()
  }
  child.once('exit', settle)
  child.on('error', () => child.pid === undefined && settle())
  child.stdin?.on('error', () => {})

  return {
    gone: gone.signal,
    async end() {
      if (gone.signal.aborted) return
      child.stdin?.end()
      await Promise.race([ended.promise, wait(clock, END_MS)])
      if (gone.signal.aborted) return
      child.kill('SIGTERM')
      await Promise.race([ended.promise, wait(clock, TERM_MS)])
    },
  }
}
