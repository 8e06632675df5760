import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { freePort, freshHome, startApp } from '../test/support/app.ts'
import { pagesAt } from '../test/support/devtools.ts'

/**
 * Compares the app with what it stands on, in turns, since the machine may have other work:
 *   start   from starting the whole app to its server's page drawn, beside a bare window of the engine
 *   layer   the same for the least app that the layer can carry
 *   call    from a page to the main process and back, beside one bare round trip of the engine's protocol
 *   idle    percent of one core that the app takes while nobody does anything
 *   memory  the app's main process beside a bare Node.js process
 */
const ROUNDS = Number(process.env.BENCH_ROUNDS ?? 9)
/** When the page first showed something, on the clock that all processes share. */
const firstPaint = `new Promise((done) => {
  new PerformanceObserver((seen) => {
    const [paint] = seen.getEntriesByName('first-contentful-paint')
    if (paint) done(performance.timeOrigin + paint.startTime)
  }).observe({ type: 'paint', buffered: true })
})`

/** What a start compiled for the first time is kept by then. */
const afterStart = 12_000
/** What a start puts off is done by then. */
const atRest = 60_000

const home = freshHome({ record: false })
let told = (_at: number) => {}
const site = createServer((request, response) => {
  const at = /^\/drawn\?(.+)/.exec(request.url ?? '')?.[1]
  response.setHeader('content-type', 'text/html')
  response.end(
    at
      ? ''
      : `<!doctype html><title>Bench</title><body style="background:#ecece9"><h1>Drawn</h1>
          <script>${firstPaint}.then((at) => fetch('/drawn?' + at))</script>`,
  )
  if (at) told(Number(at))
}).listen(0, '127.0.0.1')
await once(site, 'listening')
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
const port = await freePort()

const kinds = { bare: startBare, layer: startLayer, start: startWhole }
const names = Object.keys(kinds) as (keyof typeof kinds)[]
const times = { bare: [] as number[], layer: [] as number[], start: [] as number[] }
// The first two of each fill its caches, as every later start finds them.
for (let round = -2; round < ROUNDS; round += 1) {
  for (const name of names) {
    const begun = performance.timeOrigin + performance.now()
    const { child, drawn } = kinds[name]()
    const took = (await drawn) - begun
    if (round >= 0) times[name].push(took)
    await end(child)
  }
}
const bare = median(times.bare)
report('start', median(times.start) / bare)
report('layer', median(times.layer) / bare)

const layer = startLayer()
await layer.drawn
layer.child.send('calls')
const [{ call, roundTrip }] = await once(layer.child, 'message')
report('call', call / roundTrip)
await end(layer.child)

let app = startWhole()
await app.drawn
await sleep(afterStart)
// What it does only then was compiled for the first time, which takes memory of its own.
await end(app.child)
app = startWhole()
await app.drawn
await sleep(atRest)
const seconds = 30
const before = cpuSeconds(app.child.pid as number)
await sleep(seconds * 1000)
console.log(`idle ${(((cpuSeconds(app.child.pid as number) - before) / seconds) * 100).toFixed(2)}`)
const node = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1e6)'])
await sleep(2000)
report('memory', residentMemory(app.child) / residentMemory(node))
await Promise.all([end(node), end(app.child)])
site.close()
home.remove()

function startBare() {
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const folder = `--user-data-dir=${join(home.folder, 'bare')}`
  const child = spawn('chromium', [`--app=${address}`, folder, '--no-first-run', ...asRoot], { stdio: 'ignore' })
  return { child, drawn: nextDrawn() }
}

function startLayer() {
  const script = fileURLToPath(new URL('bench-window.ts', import.meta.url))
  const child = spawn(process.execPath, [script, address, join(home.folder, 'layer')], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    // As the app's own entry has it.
    env: { ...process.env, NODE_COMPILE_CACHE: join(home.folder, 'compiled') },
  })
  return { child, drawn: nextDrawn() }
}

function startWhole() {
  const { child } = startApp(home, [], { KIV_TEST_DEVTOOLS_PORT: String(port) })
  return { child, drawn: firstPage() }
}

/** The app may open another one for a moment first, which is gone before it tells. */
async function firstPage(): Promise<number> {
  const { run } = await pagesAt(port).at('http://127.0.0.1:')
  return (run(firstPaint) as Promise<number>).catch(firstPage)
}

function nextDrawn() {
  return new Promise<number>((done) => {
    told = done
  })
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

function residentMemory({ pid }: ChildProcess): number {
  return Number(/^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1])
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
