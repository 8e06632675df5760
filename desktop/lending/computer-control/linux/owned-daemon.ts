import { type ChildProcess, spawn } from 'node:child_process'
import { type Clock, realClock, wait } from '../../../ground/clock.ts'
import { HOST_BUNDLE_ID } from '../host-bundle-id.ts'
import type { Inspection } from './inspect-driver.ts'
import type { DaemonFiles } from './runtime-folders.ts'

/** First its input closes, which it takes for the app's end. */
const ENDS: readonly (readonly [ms: number, how?: NodeJS.Signals])[] = [[2_000], [1_000, 'SIGTERM'], [500, 'SIGKILL']]

export interface OwnedDaemon {
  readonly pid: number | undefined
  /** Its exit code and signal; for one that never started, the system's reason. */
  readonly ended: Promise<{ exitCode: number | null; exitSignal: string | null }>
  /** Settles once it has ended, or can't be ended. */
  stop(): Promise<void>
}
export type StartDaemon = (inspection: Inspection, files: DaemonFiles) => OwnedDaemon

/** Starts the driver as a process of the app's own. It ends with the app, however that ends. */
export function startDaemon(
  { path, commandEnv }: Pick<Inspection, 'path' | 'commandEnv'>,
  { socketPath, pidFile }: DaemonFiles,
  clock: Clock = realClock,
): OwnedDaemon {
  const child = spawn(
    path,
    // Without its own pointer, which covers the whole screen, nothing of it can stay there.
    [
      ...['serve', '--embedded', '--no-overlay', '--socket', socketPath],
      ...['--pid-file', pidFile, '--permission-mode', 'standard'],
    ],
    {
      env: {
        ...commandEnv,
        CUA_DRIVER_EMBEDDED: '1',
        CUA_DRIVER_HOST_BUNDLE_ID: HOST_BUNDLE_ID,
        CUA_DRIVER_PARENT_LIVENESS_STDIN: '1',
      },
      stdio: ['pipe', 'ignore', 'pipe'],
    },
  )
  child.stdin.on('error', () => {})
  child.stderr.resume()
  const ended = endOf(child)
  return { pid: child.pid, ended, stop: () => stopChild(child, ended, clock) }
}

function endOf(child: ChildProcess): OwnedDaemon['ended'] {
  const { promise, resolve } = Promise.withResolvers<Awaited<OwnedDaemon['ended']>>()
  child.on('exit', (exitCode, exitSignal) => resolve({ exitCode, exitSignal }))
  child.on('error', (error: NodeJS.ErrnoException) => {
    // Also told of one that can't be ended.
    if (child.pid === undefined) resolve({ exitCode: null, exitSignal: error.code ?? 'spawn-error' })
  })
  return promise
}

async function stopChild(child: ChildProcess, ended: Promise<unknown>, clock: Clock) {
  const isOver = ended.then(() => true)
  for (const [ms, signal] of ENDS) {
    if (signal) child.kill(signal)
    else child.stdin?.end()
    if (await Promise.race([isOver, wait(clock, ms).then(() => false)])) return
  }
}
