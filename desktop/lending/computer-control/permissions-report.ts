import { execFile } from 'node:child_process'
import { isRecord } from '../../ground/forms.ts'
import { QUIET_DRIVER } from './quiet-driver.ts'

const LIMITS = { timeout: 5_000, killSignal: 'SIGKILL', maxBuffer: 65_536, windowsHide: true } as const

/** What the driver itself says that the system allows it. */
export function permissionsReport(program: string | undefined): Promise<Readonly<Record<string, unknown>>> {
  if (!program) return Promise.resolve({ available: false })
  return new Promise((done) => {
    const env = { ...process.env, ...QUIET_DRIVER }
    // One that fails may have said something all the same.
    execFile(program, ['permissions', 'status', '--json'], { ...LIMITS, env }, (_, output = '') => {
      try {
        const told: unknown = JSON.parse(output)
        done({ available: true, ...(isRecord(told) && told) })
      } catch {
        done({ available: true, raw: output.trim() })
      }
    })
  })
}
