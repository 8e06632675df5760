import { openDisk } from './disk.ts'

/** The program of the disk's own process. Its one argument is the file of what was done in earlier passes. */
const [, , stateFile = ''] = process.argv
const { hear } = openDisk({ post: (message) => void process.send?.(message), stateFile })
process.on('message', hear)
// The app is gone.
process.on('disconnect', () => process.exit())
process.send?.('ready')
