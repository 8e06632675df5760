import { createServer } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { acquireDataDirLeaseForProcess } from '../desktop/lease/process-lease.ts'
import { createRecord, readControl } from './control.ts'
import { createOwner } from './owner.ts'
import { createRoutes } from './routes.ts'
import { acceptSocket } from './sockets.ts'

/**
 * A small server that stands in for the app's own while the desktop is developed. It keeps the promises that the
 * desktop relies on, and shows what the desktop offers a page.
 */
const { env } = process
const dataDir = env.KIV_DATA_DIR || join(homedir(), '.marlzelk')
const port = Number(env.KIV_PORT) || 8799
holdDataDir()

const control = readControl(dataDir)
if (control.exitCode !== undefined) process.exit(control.exitCode)

const record = createRecord(dataDir)
const owner = createOwner()
record('environment', { env, pid: process.pid })

const server = createServer(createRoutes({ dataDir, port, owner, record, env }))
server.on('upgrade', acceptSocket({ port, record }))
server.on('error', (error) => {
  console.error(error.message)
  process.exit(1)
})

const hear = () =>
  process.on('message', (message) => {
    record('message', { message })
    owner.learn(message)
  })
if (control.hearPortAfterMs) setTimeout(hear, control.hearPortAfterMs)
else hear()

// The desktop is gone, however it ended: nobody could stop this server any more.
process.on('disconnect', () => process.exit(0))
process.on('SIGTERM', () => {
  if (readControl(dataDir).ignoreTermination) return
  process.exit(0)
})

if (!control.neverListen)
  setTimeout(() => {
    server.listen(port, '127.0.0.1', () => console.log(`marlzelk server on http://127.0.0.1:${port}`))
  }, control.listenAfterMs)

/** Before anything reads or writes the folder: two servers on it would damage it. */
function holdDataDir() {
  try {
    const lease = acquireDataDirLeaseForProcess(dataDir)
    process.on('exit', () => {
      try {
        lease.release()
      } catch (error) {
        console.error((error as Error).message)
      }
    })
  } catch (error) {
    console.error((error as Error).message)
    process.exit(1)
  }
}
