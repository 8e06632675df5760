import { existsSync } from 'node:fs'
import { connect } from 'node:net'
import { realClock } from '../../../ground/clock.ts'

const LIMIT_MS = 1_500

/** Whether somebody takes connections there. */
export async function socketAlive(path: string): Promise<boolean> {
  if (!existsSync(path)) return false
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const connection = connect(path, () => resolve(true)).on('error', () => resolve(false))
  const callOff = realClock.after(LIMIT_MS, () => resolve(false))
  return promise.finally(() => {
    callOff()
    connection.destroy()
  })
}
