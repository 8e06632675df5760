import { openDisk } from './disk.ts'
import type { LentWorks } from './lent-works.ts'

/** What the program of the disk's own process does. Its one argument is the file of what was done in earlier passes. */
export function serveDisk(lent: LentWorks) {
  const [, , stateFile = ''] = process.argv
  const { hear } = openDisk({ post: (message) => void process.send?.(message), stateFile, lent })
  process.on('message', hear)
  // The app is gone.
  process.on('disconnect', () => process.exit())
  process.send?.('ready')
}
