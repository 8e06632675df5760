import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Compares the layer under the app with a bare window of the same engine, on the same page, in turns:
 *   start  from the process's start to a drawn page, as a ratio
 *   call   from a page to the main process and back, beside one bare round trip of the engine's protocol
 *   idle   percent of one core that the app takes while nothing happens
 */
const ROUNDS = 7
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
let drawn = () => {}
const site = createServer((request, response) => {
  response.setHeader('content-type', 'text/html')
  response.end(
    request.url === '/drawn'
      ? ''
      : `<!doctype html><title>Bench</title><body style="background:#ecece9"><h1>Drawn</h1><script>
          requestAnimationFrame(() => requestAnimationFrame(() => fetch('/drawn')))
        </script>`,
  )
  if (request.url === '/drawn') drawn()
}).listen(0, '127.0.0.1')
await once(site, 'listening')
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
const bare = () =>
  spawn('chromium', [`--app=${address}`, `--user-data-dir=${join(folder, 'bare')}`, '--no-first-run', ...asRoot], {
    stdio: 'ignore',
  })
const layered = () =>
  spawn(process.execPath, [fileURLToPath(new URL('bench-window.ts', import.meta.url)), address, join(folder, 'app')], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    // As the app's own entry has it.
    env: { ...process.env, NODE_COMPILE_CACHE: join(folder, 'compiled') },
  })

const times = { bare: [] as number[], layered: [] as number[] }
// The first of each fills its caches, as every later start finds them.
for (let round = 0; round <= ROUNDS * 2 + 1; round += 1) {
  const kind = round % 2 ? 'layered' : 'bare'
  const took = await timeToDrawn(kind === 'bare' ? bare : layered)
  if (round > 1) times[kind].push(took)
}
report('start', median(times.layered) / median(times.bare))

const app = layered()
await new Promise<void>((done) => {
  drawn = done
})
app.send('calls')
const [{ call, roundTrip }] = await once(app, 'message')
report('call', call / roundTrip)

await new Promise((done) => setTimeout(done, 3000))
const before = cpuSeconds(app.pid as number)
const seconds = 10
await new Promise((done) => setTimeout(done, seconds * 1000))
console.log(`idle ${(((cpuSeconds(app.pid as number) - before) / seconds) * 100).toFixed(1)}`)

await end(app)
site.close()
rmSync(folder, { recursive: true, force: true })

async function timeToDrawn(start: () => ChildProcess): Promise<number> {
  const shown = new Promise<void>((done) => {
    drawn = done
  })
  const begun = performance.now()
  const child = start()
  const ended = once(child, 'exit').then(([code]) => Promise.reject(new Error(`nothing was drawn: exit code ${code}`)))
  await Promise.race([shown, ended])
  ended.catch(() => {})
  const took = performance.now() - begun
  await end(child)
  return took
}

async function end(child: ChildProcess) {
  child.kill()
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit')
}

function report(name: string, ratio: number) {
  console.log(`${name} ${ratio.toFixed(2)}`)
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

/** What a process and all below it have used so far. */
function cpuSeconds(root: number): number {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(statOf)
  const family = new Set([root])
  for (let grown = -1; grown !== family.size; ) {
    grown = family.size
    for (const { pid, parent } of processes) if (family.has(parent)) family.add(pid)
  }
  return processes.filter(({ pid }) => family.has(pid)).reduce((sum, { ticks }) => sum + ticks, 0) / 100
}

function statOf(name: string) {
  try {
    const stat = readFileSync(`/proc/${name}/stat`, 'utf8')
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return [{ pid: Number(name), parent: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) }]
  } catch {
    return [] // It has ended.
  }
}
