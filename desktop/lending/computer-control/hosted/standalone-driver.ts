import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { type Clock, realClock, wait } from '../../../ground/clock.ts'
import type { CuaConnection } from '../../../pages/capabilities/driver-connection.ts'
import { QUIET_DRIVER } from '../quiet-driver.ts'
import { INSTALLED_DRIVER } from './driver-program.ts'
import { socketAlive } from './socket-alive.ts'

const [LOOKS, PAUSE_MS] = [25, 200]
const LAUNCH = { timeout: 8_000, killSignal: 'SIGKILL', maxBuffer: 8_192 } as const

export const standaloneSocket = (home: string) => join(home, 'Library/Caches/cua-driver/cua-driver.sock')

export const standaloneRecord = (socketPath: string, program: string): CuaConnection => ({
  mode: 'standalone',
  socketPath,
  mcpCommand: program,
  mcpArgs: ['mcp'],
  mcpEnv: QUIET_DRIVER,
})

/** macOS starts it as an app of its own: only so does it keep what the person allowed it. */
const openDriverApp = (signal: AbortSignal) =>
  promisify(execFile)('/usr/bin/open', ['-a', 'CuaDriver'], { ...LAUNCH, signal })

/** Uses the driver's own app where the person has it; nothing where they don't, or it stays silent. */
export async function attachStandalone({
  home,
  signal,
  clock = realClock,
}: {
  home: string
  signal: AbortSignal
  clock?: Clock
}): Promise<CuaConnection | undefined> {
  if (!existsSync(INSTALLED_DRIVER)) return undefined
  const socket = standaloneSocket(home)
  let answers = await socketAlive(socket)
  if (!answers) {
    signal.throwIfAborted()
    await openDriverApp(signal)
    for (let looks = 0; looks < LOOKS && !answers; looks += 1) {
      await wait(clock, PAUSE_MS)
      signal.throwIfAborted()
      answers = await socketAlive(socket)
    }
  }
  return answers ? standaloneRecord(socket, INSTALLED_DRIVER) : undefined
}
