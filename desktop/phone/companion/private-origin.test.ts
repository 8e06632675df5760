import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { isOriginTarget, makePrivateOrigin, originAnswers, removePrivateOrigin } from './private-origin.ts'

test('only this person can look into the private origin’s folder, and nothing else goes with it', async () => {
  const origin = makePrivateOrigin()
  const { folder = '', socketPath } = origin
  assert.equal(statSync(folder).mode & 0o777, 0o700)
  assert.ok(isOriginTarget({ pid: 5, socketPath }))
  const server = createServer().listen(socketPath)
  await once(server, 'listening')
  removePrivateOrigin(origin)
  assert.equal(existsSync(folder), false)
  server.close()
  removePrivateOrigin(origin)

  const other = makePrivateOrigin()
  writeFileSync(other.socketPath, 'somebody’s file')
  removePrivateOrigin(other)
  assert.ok(existsSync(other.socketPath))
  rmSync(dirname(other.socketPath), { recursive: true })

  const deep = join(mkdtempSync(join(tmpdir(), 'deep-')), 'x'.repeat(90))
  mkdirSync(deep)
  assert.throws(() => makePrivateOrigin({ temporary: deep }), /^Error: The companion origin socket path is too long/)
  assert.deepEqual(readdirSync(deep), [])
  rmSync(dirname(deep), { recursive: true })
})

test('a target is a running program and the form of its socket', () => {
  const socketPath = '/tmp/kiv-companion-origin-a1/origin.sock'
  for (const pid of [0, -1, 1.5, '5', undefined]) assert.equal(isOriginTarget({ pid, socketPath }, 'linux'), false)
  for (const path of [socketPath.slice(1), '/tmp/kiv-companion-origin-a1/other.sock', '/tmp/a1/origin.sock', 7])
    assert.equal(isOriginTarget({ pid: 5, socketPath: path }, 'linux'), false, String(path))
  const { socketPath: pipe } = makePrivateOrigin({ platform: 'win32' })
  assert.ok(isOriginTarget({ pid: 5, socketPath: pipe.toUpperCase().replace('PIPE', 'pipe') }, 'win32'))
  assert.equal(isOriginTarget({ pid: 5, socketPath: pipe.replace('origin-', 'origin-0') }, 'win32'), false)
})

test('an origin answers only as this app', async (t) => {
  const origin = makePrivateOrigin()
  t.after(() => removePrivateOrigin(origin))
  let answer: RequestListener = () => {}
  const server = createServer((request, response) => answer(request, response)).listen(origin.socketPath)
  t.after(() => {
    server.close()
    server.closeAllConnections()
  })
  await once(server, 'listening')
  const says = (body: string, status = 200) => {
    answer = (_, response) => void response.writeHead(status).end(body)
    return originAnswers(origin.socketPath)
  }
  const app = JSON.stringify({ app: 'marlzelk' })
  assert.ok(await says(app))
  assert.ok(await says(app.padEnd(4_096)))
  for (const wrong of ['{"app":"other"}', 'text', app.padEnd(4_097)]) assert.equal(await says(wrong), false)
  assert.equal(await says(app, 404), false)
  answer = () => {}
  assert.equal(await originAnswers(origin.socketPath, { silenceMs: 20 }), false)
  assert.equal(await originAnswers(`${origin.socketPath}.gone`), false)
})
