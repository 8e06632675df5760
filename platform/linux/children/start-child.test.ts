import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, existsSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, BoundSocket, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { after, type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Child } from '../../children.ts'
import { until } from '../display/test-screen.ts'
import { createChildAhead } from './child-ahead.ts'
import { admitOwnCallers } from './own-callers.js'
import { servePort } from './serve-port.ts'
import { createStartChild } from './start-child.ts'

const folder = mkdtempSync(join(tmpdir(), 'children-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const lines: string[] = []
const startChild = createStartChild({ log: (line) => lines.push(line) })

test('a child has its own environment, arguments and port, and no crash leaves its memory or the app’s on the disk', async () => {
  const entry = write(
    'echo.ts',
    `process.on('disconnect', () => process.exit())
    process.kill(process.pid, 'SIGUSR1')
    console.log('out')
    console.error('err')
    process.on('message', (message: unknown) => message === 'end' ? process.exit(7) : process.send?.(message))
    process.send?.({ env: { ...process.env }, args: process.argv.slice(2) })`,
  )
  const child = startChild(entry, { name: 'echo', env: { ONE: '1' }, args: ['a b'] })
  const output = Promise.all([text(child.output), text(child.errors)])
  const exit = next(child, 'exit')
  await next(child, 'spawn')
  assert.ok(child.pid)
  assert.deepEqual(await next(child, 'message'), { env: { ONE: '1' }, args: ['a b'] })
  const seen = readFileSync(`/proc/${child.pid}/environ`, 'utf8')
  assert.doesNotMatch(seen, /ONE/, 'it may be a key, and every program of the person’s reads this')

  for (const pid of [child.pid, process.pid])
    await until(
      () => readFileSync(`/proc/${pid}/limits`, 'utf8'),
      (limits) => /core file size +1 /.test(limits),
    )

  const value = { bytes: new Uint8Array([1, 2]), none: undefined, map: new Map([[1, NaN]]) }
  child.post(value)
  assert.deepEqual(await next(child, 'message'), value)

  child.post('end')
  assert.equal(await exit, 7)
  assert.deepEqual(await output, ['out\n', 'err\n'], 'no signal has it open a port to debuggers')
  assert.equal(child.stop(), false)
  assert.throws(() => child.post('anyone?'), /gone/)
})

test('a child that was started ahead is like any other, and is passed over where it would not be', async () => {
  const entry = write('told.ts', `process.on('message', (told) => process.send?.({ told, ...process.env }))`)
  const ahead = createChildAhead()
  const start = createStartChild({ ahead, log() {} })
  const { HOME, ...inherited } = process.env as Record<string, string>
  const loaded = join(folder, 'loaded')
  const first = write(
    'first.ts',
    `import { writeFileSync } from 'node:fs'
    writeFileSync(${JSON.stringify(loaded)}, process.env.ONLY_FIRST ?? '')`,
  )
  for (const [zone, fits] of [
    [inherited.TZ, true],
    ['Asia/Tokyo', false],
  ] as const) {
    const pid = ahead.begin('told', { first, env: { ONLY_FIRST: `before ${zone}` } })
    await until(
      () => existsSync(loaded) && readFileSync(loaded, 'utf8'),
      (said) => said === `before ${zone}`,
    )
    const env = { ...inherited, ONE: '1', ...(zone && { TZ: zone }) }
    const child = start(entry, { name: 'told', env })
    await next(child, 'spawn')
    child.post('early')
    assert.deepEqual(await next(child, 'message'), { told: 'early', ...env })
    assert.equal(child.pid === pid, fits)
    child.stop()
    await next(child, 'exit')
  }
})

test('a child is stopped politely or at once', async () => {
  const entry = write(
    'stay.ts',
    `process.on('SIGTERM', () => process.exit(3)); setInterval(() => {}, 1000); process.send?.('up')`,
  )
  for (const [how, code] of [
    [undefined, 3],
    ['at-once', 137],
  ] as const) {
    const child = startChild(entry, { name: 'stay', env: {} })
    await next(child, 'message')
    assert.ok(process.kill(-(child.pid as number), 0), 'a group of its own, which Ctrl+C doesn’t reach')
    assert.equal(child.stop(how), true)
    assert.equal(await next(child, 'exit'), code)
  }
})

test('a port counts as the child’s while that very process has it, and never again afterwards', async (t) => {
  const entry = write(
    'listen.ts',
    `import { createServer } from 'node:net'
    const server = createServer().listen(0, '127.0.0.1', () => process.send?.(server.address().port))
    process.on('message', () => server.close(() => process.send?.('closed')))`,
  )
  const child = startChild(entry, { name: 'listen', env: {} })
  const port = (await next(child, 'message')) as number
  const own = createServer()
  t.after(() => {
    own.close()
    child.stop()
  })
  assert.equal(child.listensOn(port), true)
  child.post('close')
  await next(child, 'message')
  assert.equal(child.listensOn(port), false)
  await once(own.listen(port, '127.0.0.1'), 'listening')
  assert.equal(child.listensOn(port), false)
})

test('a port that is kept stays with the app’s own programs, each of which answers only what it was asked', async (t) => {
  const entry = write(
    'serve.ts',
    `import { createServer } from 'node:net'
    const server = createServer((caller) => caller.end(process.argv[2]))
    server.listen({ port: Number(process.argv[3]), host: '127.0.0.1' }, () => process.send?.('up'))`,
  )
  const ahead = createChildAhead()
  const any = ahead.keepPort(0)
  assert.throws(() => new BoundSocket({ host: '127.0.0.1', port: any?.number }), 'somebody lies in wait there')
  any?.release()
  const wanted = freePort()
  const pid = ahead.begin('serve', { ports: [wanted] })
  const port = ahead.keepPort(wanted)
  assert.ok(port)
  t.after(port.release)
  const start = createStartChild({ ahead, log() {} })
  const env = process.env as Record<string, string>
  const serve = async (name: string) => {
    const child = start(entry, { name: 'serve', env, args: [name, String(port.number)], port })
    t.after(() => child.stop())
    await next(child, 'message')
    return child
  }

  const first = await serve('first')
  assert.deepEqual([first.pid, first.listensOn(port.number)], [pid, true])
  for (const host of ['127.0.0.1', '::ffff:127.0.0.1'])
    assert.equal(await text(connect(port.number, host)), 'first', host)
  // Only root can start another user's program.
  if (process.getuid?.() === 0) {
    process.kill(pid as number, 'SIGSTOP')
    const own = connect(port.number, '127.0.0.1')
    await once(own, 'connect')
    const strangers = [{}, { localAddress: '127.0.0.2', localPort: own.localPort }].map((from) => {
      const way = JSON.stringify({ port: port.number, host: '127.0.0.1', ...from })
      // Others may not reach into the folder of the runtime, so it starts as root.
      const asks = `process.setuid(65_534)
        require('net').connect(${way}, () => console.log('there')).on('error', () => {}).pipe(process.stdout)`
      return spawn(process.execPath, ['-e', asks])
    })
    const heard = strangers.map(({ stdout }) => text(stdout))
    await Promise.all(strangers.map(({ stdout }) => once(stdout, 'data')))
    process.kill(pid as number, 'SIGCONT')
    assert.deepEqual(await Promise.all([text(own), ...heard]), ['first', 'there\n', 'there\n'])
  }
  process.kill(pid as number, 'SIGSTOP')
  // More than programs usually let wait: any other user's could keep that many there, and everybody out.
  const unheard = Array.from({ length: 600 }, () => connect(port.number, '127.0.0.1'))
  await Promise.all(unheard.map((caller) => once(caller, 'connect')))
  first.stop('at-once')
  await next(first, 'exit')
  for (const host of ['127.0.0.1', '0.0.0.0'])
    assert.equal((await once(createServer().listen(port.number, host), 'error'))[0].code, 'EADDRINUSE')
  await serve('second')
  assert.equal((await Promise.all(unheard.map(text))).join(''), '')
  assert.equal(await text(connect(port.number, '127.0.0.1')), 'second')

  await takeAll(t, port.number)
  assert.equal(await text(connect(port.number, '127.0.0.1')), 'second')
})

test('the app reaches a port that it serves itself, also while another program holds all the connections it can get', async (t) => {
  const port = freePort()
  const server = servePort(port, (caller) => caller.end('app'))
  t.after(() => server?.close())
  await takeAll(t, port)
  assert.equal(await text(connect(port, '127.0.0.1')), 'app')
})

test('whoever calls after a pause is let in at once, however long the last look at callers took', async (t) => {
  const server = createServer((caller) => caller.end()).listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  admitOwnCallers(server, port)
  const waits = t.mock.method(globalThis, 'setTimeout').mock
  const call = async () => {
    const begun = performance.now()
    await text(connect(port, '127.0.0.1'))
    return performance.now() - begun
  }
  await sleep(await call())
  waits.resetCalls()
  await call()
  assert.equal(waits.calls[0]?.arguments[1], 0)
})

test('a child that can not be started ends with a line in the log', async () => {
  const child = startChild('none.ts', { name: 'huge', env: { NODE_HUGE: 'x'.repeat(3_000_000) } })
  assert.equal(await next(child, 'exit'), -1)
  assert.equal(child.pid, undefined)
  assert.match(lines.join(), /^huge did not start: /)

  // No more files can be opened.
  execFileSync('prlimit', ['--pid', `${process.pid}`, '--nofile=200:'])
  const files: number[] = []
  assert.throws(() => {
    for (;;) files.push(openSync('/dev/null', 'r'))
  }, /EMFILE/)
  const late = next(startChild('none.ts', { name: 'late', env: {} }), 'exit')
  for (const file of files) closeSync(file)
  assert.equal(await late, -1)
  assert.match(lines.at(-1) ?? '', /^late did not start: .*EMFILE/)
})

test('a child ends when the process that started it is killed, also one that has no program yet', async () => {
  const entry = write('loyal.ts', `process.on('disconnect', () => process.exit()); process.send?.(process.pid)`)
  const from = (name: string) => JSON.stringify(new URL(name, import.meta.url).href)
  const parent = write(
    'parent.ts',
    `import { createChildAhead } from ${from('./child-ahead.ts')}
    import { createStartChild } from ${from('./start-child.ts')}
    const waiting = createChildAhead().begin('waiting', { ports: [0] })
    createStartChild({ log() {} })(${JSON.stringify(entry)}, { name: 'loyal', env: {} })
      .on('message', (pid) => process.send?.([pid, waiting]))`,
  )
  const starter = spawn(process.execPath, [parent], { stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })
  const pids = await new Promise<number[]>((told) => starter.once('message', (message) => told(message as number[])))
  starter.kill('SIGKILL')
  while (pids.some(alive)) await new Promise((done) => setTimeout(done, 5))
})

function freePort() {
  const free = new BoundSocket({ host: '127.0.0.1' })
  const { port } = free.address()
  free.close()
  return port
}

/** Another program of this user takes all the connections it can get, and keeps them. */
async function takeAll(t: TestContext, port: number) {
  const holds = `let [left, held] = [600, 0]
    const settled = (got) => { held += got; if (!--left) console.log(held) }
    for (let n = left; n; n--)
      require('net').connect({ port: ${port}, host: '127.0.0.1', allowHalfOpen: true })
        .once('data', () => settled(1)).on('error', () => settled(0))
    setInterval(() => {}, 1000)`
  const holder = spawn(process.execPath, ['-e', holds])
  t.after(() => holder.kill())
  const [held] = await once(holder.stdout, 'data')
  assert.ok(Number(held) < 600, 'none is left for anybody else')
}

function write(name: string, source: string) {
  const file = join(folder, name)
  writeFileSync(file, source)
  return file
}

function next(child: Child, event: 'spawn' | 'message' | 'exit') {
  return new Promise((told) => {
    const off = child.on(event, (detail) => {
      off()
      told(detail)
    })
  })
}

function alive(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
