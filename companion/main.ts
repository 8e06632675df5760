import { rmdirSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'

/**
 * The phones' way to this computer: a program of its own, which the app starts. It hears the app before it loads anything else,
 * and says so: what was said before would be lost.
 */
const hearers: ((message: unknown) => void)[] = []
const early: unknown[] = []
process.on('message', (message) => {
  if (!hearers.length) early.push(message)
  for (const hear of hearers) hear(message)
})
// The app is gone, however it ended: nobody could stop this program any more, or clear up after it.
process.on('disconnect', () => {
  const { KIV_COMPANION_INTERNAL_ORIGIN: socket } = process.env
  if (socket) {
    rmSync(socket, { force: true })
    try {
      rmdirSync(dirname(socket))
    } catch {
      // The app had removed it.
    }
  }
  process.exit()
})

process.send?.({ type: 'marlzelk:companion-hears' })
const { runCompanion } = await import('./companion.ts')
runCompanion({
  env: process.env,
  onMessage(hear) {
    hearers.push(hear)
    for (const message of early.splice(0)) hear(message)
  },
  post: (message) => void process.send?.(message),
})
