import { readFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import { realClock } from '../clock.ts'
import { createControl } from '../control.ts'
import { onceSettled } from '../http.ts'
import { listen } from '../listen.ts'
import { openPlace } from '../place/place.ts'
import { realRandom } from '../random.ts'
import { acceptSocket } from '../sockets.ts'

/** The server as its package runs it, on a machine of the person's own. Only that machine's own programs reach it. */
const { values } = parseArgs({
  allowPositionals: true,
  options: { port: { type: 'string', default: '8799' }, 'data-dir': { type: 'string', default: 'data' } },
})
const { port, 'data-dir': dataDir } = values
const { version } = JSON.parse(readFileSync(new URL('../../../package.json', import.meta.url), 'utf8'))
const clock = realClock
const control = createControl({ dataDir, now: clock.now })
const origin = () => `http://127.0.0.1:${port}`

const place = await openPlace({
  ...{ kind: 'server', dataDir, version, control, clock, random: realRandom, origin },
  // Whoever works on that machine may let others in. A page is a stranger until it has signed in.
  owner: { learn() {}, asks: (headers) => !headers['sec-fetch-site'], asksByPhone: () => false },
  restart: () => process.exit(1),
})
process.on('exit', () => place.workspace.store.settleNow())
process.on('SIGTERM', () => process.exit(0))
const handle = onceSettled(place.handle, place.workspace.store.settled)
await listen(handle, { host: '127.0.0.1', port: Number(port) }, acceptSocket({ origin, control }))
console.log(`marlzelk server ${version} on ${origin()}`)
place.begin()
