import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { until } from '../display/test-screen.ts'
import { createOwnPorts } from './own-ports.ts'

const skip = process.getuid?.() !== 0 && 'only root can be another user'

test('nobody else’s program is asked where the person is signed in to a server on this computer', {
  skip,
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'ports-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'ports')
  const needs = { file, log: assert.fail }
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  /** A connection of the app's to that address. */
  const to = (remoteAddress: string, localAddress = remoteAddress) => ({
    remoteAddress,
    localAddress,
    remotePort: port,
  })

  /** Listens there until it is told to end. */
  async function other(host: string, program: string, ...args: string[]) {
    const listen = `require('net').createServer().listen(${port}, '${host}', 1, () => console.log('there'))`
    const child = spawn(program, [...args, process.execPath, '-e', listen], {
      cwd: '/',
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    t.after(() => child.kill('SIGKILL'))
    await once(child.stdout, 'data')
    return child
  }
  const anotherUser = (host: string, id = 65_534) => other(host, 'setpriv', `--reuid=${id}`, '--clear-groups')
  const end = (child: ChildProcess) => child.kill() && once(child, 'exit')

  const beside = await anotherUser('::1')
  // As an earlier version left it.
  writeFileSync(file, `[${port}]`)
  const ports = createOwnPorts(needs)
  assert.equal(ports.hostFor('localhost', port), '127.0.0.1', 'where the person’s own is')
  ports.signedIn(to('127.0.0.1'))
  await until(() => readFileSync(file, 'utf8') !== `[${port}]`, Boolean)
  await end(beside)
  server.close()
  await once(server, 'close')
  assert.ok(ports.isTaken(to('127.0.0.1')), 'whoever took the connection hides')

  const next = createOwnPorts(needs)
  const taken = () => ['127.0.0.1', '::1'].map((address) => next.isTaken(to(address)))
  const own = await other('::1', 'env')
  const sandboxed = await other('127.0.0.1', 'unshare', '--mount')
  assert.deepEqual(taken(), [true, false])
  await end(sandboxed)
  await next.forget(`http://127.0.0.1:${port}`)
  const service = await anotherUser('0.0.0.0')
  await next.forget(`http://192.168.1.20:${port}`)
  assert.deepEqual(taken(), [true, false], 'the person removed it while it was away, and another computer’s server')
  await end(own)
  const [near, far] = [to('10.0.0.7'), to('10.0.0.7', '10.0.0.8')]
  assert.deepEqual(
    [near, far].map(next.isTaken),
    [true, false],
    'by this computer’s address in a network, or another’s',
  )
  assert.equal(await next.isTakenAt(`http://localhost:${port}`), true)
  await next.forget(`http://127.0.0.1:${port}`)
  next.signedIn(near)
  assert.ok(!next.isTaken(near), 'the person saved this one anew')
  await end(service)
  const disguised = await anotherUser('::ffff:127.0.0.1', 65_533)
  assert.deepEqual(
    ['127.0.0.1', '::ffff:127.0.0.1'].map((address) => next.isTaken(to(address))),
    [true, true],
  )
  await end(disguised)
  const still = await anotherUser('127.0.0.1', 65_533)
  await other('::1', 'unshare', '--mount')
  assert.deepEqual(taken(), [true, true], 'a service’s port is its own user’s alone')
  still.kill('SIGSTOP')
  const callers = Array.from({ length: 4 }, () => connect(port, '127.0.0.1').on('error', () => {}))
  t.after(() => {
    for (const caller of callers) caller.destroy()
  })
  await Promise.all(callers.slice(0, 2).map((caller) => once(caller, 'connect')))
  const late = sleep(10_000, 'nobody knows', { ref: false })
  assert.equal(await Promise.race([next.isTakenAt(`http://127.0.0.1:${port}`), late]), true, 'it takes no more callers')
})
