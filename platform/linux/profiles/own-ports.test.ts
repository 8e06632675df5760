import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../display/test-screen.ts'
import { createOwnPorts } from './own-ports.ts'

const skip = process.getuid?.() !== 0 && 'only root can be another user'

test('another user’s program isn’t asked where the person is signed in to a server of their own', {
  skip,
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'ports-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'ports')
  const needs = { file, log: assert.fail }
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const at = (host: string) => new URL(`http://${host}:${port}/`)

  const ports = createOwnPorts(needs)
  ports.signedIn(at('127.0.0.1'))
  await until(() => existsSync(file), Boolean)
  server.close()
  await once(server, 'close')
  assert.ok(!ports.isTaken(at('127.0.0.1')), 'nobody is there')

  const listen = `require('net').createServer().listen(${port}, '127.0.0.1', () => console.log('there'))`
  const other = spawn(process.execPath, ['-e', listen], { uid: 65_534, cwd: '/', stdio: ['ignore', 'pipe', 'inherit'] })
  t.after(() => other.kill())
  await once(other.stdout, 'data')
  const next = createOwnPorts(needs)
  assert.deepEqual(
    ['127.0.0.1', 'localhost', '[::1]'].map((host) => next.isTaken(at(host))),
    [true, true, false],
  )
  next.forget(at('127.0.0.1').origin)
  next.signedIn(at('127.0.0.1'))
  assert.ok(!next.isTaken(at('127.0.0.1')), 'the person saved this one anew')
  await until(
    () => readFileSync(file, 'utf8'),
    (text) => text === '[]',
  )
})
