import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/**
 * Importing this gives a test file a virtual display of its own, with a window manager, so that files can run side by
 * side and never take the keyboard of the person who started them.
 */
const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
  stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
})
process.env.DISPLAY = `:${await said(server, server.stdio[3] as Readable)}`
const windowManager = spawn('openbox', ['--startup', 'echo ready'], { stdio: ['ignore', 'pipe', 'ignore'] })
await said(windowManager, windowManager.stdout)

server.unref()
windowManager.unref()
process.once('exit', () => {
  windowManager.kill()
  server.kill()
})

/** The first thing a program says, which is when it is ready. */
async function said(child: ChildProcess, output: Readable): Promise<string> {
  const failed = once(child, 'error').then(([error]) => Promise.reject(error))
  const [text] = await Promise.race([once(output, 'data'), failed])
  output.destroy()
  return String(text).trim()
}
