import { homedir } from 'node:os'
import { join } from 'node:path'
import { acquireDataDirLeaseForProcess } from '../desktop/this-computer/lease/process-lease.ts'
import { realClock } from './clock.ts'
import { createControl, readControl } from './control.ts'
import { onceSettled } from './http.ts'
import { listen } from './listen.ts'
import { createAppFetch } from './place/app-fetch.ts'
import { createConnectedApps } from './place/connected-apps.ts'
import { createOwner } from './place/owner.ts'
import { openPlace } from './place/place.ts'
import { privateReply } from './place/private-answers.ts'
import { createScreen } from './place/screen.ts'
import { createSessionsElsewhere } from './place/sessions-elsewhere.ts'
import { createTailnetSide } from './place/tailnet-side.ts'
import { realRandom } from './random.ts'
import { acceptSocket } from './sockets.ts'

/** This computer's server, as the desktop starts it: a process of its own on a data folder that nobody else has. */
const { env } = process
const dataDir = env.KIV_DATA_DIR || join(homedir(), '.marlzelk')
const port = Number(env.KIV_PORT) || 8799
const origin = () => `http://127.0.0.1:${port}`
holdDataDir()

const { exitCode, hearPortAfterMs, listenAfterMs, neverListen } = readControl(dataDir)
if (exitCode !== undefined) process.exit(exitCode)

const clock = realClock
const control = createControl({ dataDir, now: clock.now })
const owner = createOwner({ byHand: !process.connected })
const elsewhere = createSessionsElsewhere()
const screen = createScreen(clock)
const toDesktop = process.send && ((message: object) => void process.send?.(message))
const tailnet = toDesktop && createTailnetSide({ tool: env.KIV_TAILSCALE_PATH, port, toDesktop })
const connectedApps = createConnectedApps(env)
control.record('environment', { env, pid: process.pid })

let place: Awaited<ReturnType<typeof openPlace>> | undefined
const hear = () =>
  process.on('message', (message) => {
    // All that happens in the bots' browsers comes this way, sign-ins too.
    if (place?.browsers?.take(message)) return
    control.record('message', { message })
    owner.learn(message)
    const reply = place && (privateReply(place, message) ?? place.organization?.learn(message))
    if (reply) process.send?.(reply)
    elsewhere.learn(message)
    screen.learn(message)
    tailnet?.learn(message)
    connectedApps.learn(message)
  })
if (hearPortAfterMs) setTimeout(hear, hearPortAfterMs)
else hear()

// The desktop is gone, however it ended: nobody could stop this server any more.
process.on('disconnect', () => process.exit(0))
process.on('exit', () => place?.workspace.store.settleNow())
process.on('SIGTERM', () => {
  if (control.state().ignoreTermination) return
  process.exit(0)
})

place = await openPlace({
  kind: 'computer',
  dataDir,
  version: env.KIV_APP_VERSION,
  toDesktop,
  launchId: env.KIV_DESKTOP_LAUNCH_ID,
  owner,
  elsewhere,
  screen,
  connectedApps,
  fetch: env.KIV_USER_DATA ? createAppFetch(env.KIV_USER_DATA) : undefined,
  control,
  clock,
  random: realRandom,
  runsFile: env.KIV_WORLD_RUNS,
  environment: env,
  origin,
  restart: () => process.exit(1),
})
if (!neverListen)
  setTimeout(async () => {
    try {
      const handle = onceSettled(place.handle, place.workspace.store.settled)
      await listen(handle, { host: '127.0.0.1', port }, acceptSocket({ origin, control }))
      console.log(`marlzelk server on ${origin()}`)
      place.begin()
    } catch (error) {
      console.error((error as Error).message)
      process.exit(1)
    }
  }, listenAfterMs)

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
