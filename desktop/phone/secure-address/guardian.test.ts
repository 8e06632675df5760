import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { isAlive } from '../../ground/is-alive.ts'
import { succeeds } from '../../ground/steps.ts'
import { asArguments, guardianArguments, runGuardian } from './guardian.ts'

const isFree = async (port: number) => {
  const server = createServer()
  const free = await succeeds(once(server.listen(port, '127.0.0.1'), 'listening'))
  server.close()
  return free
}

/** A guardian whose connector is this script. */
async function run(t: TestContext, script: string) {
  const folder = mkdtempSync(join(tmpdir(), 'guardian-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const connector = join(folder, 'connector')
  writeFileSync(connector, `#!/bin/sh\ncd ${folder}\n${script}\n`)
  chmodSync(connector, 0o700)
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await new Promise((done) => server.close(done))
  const owner = new PassThrough()
  const target = { pid: process.pid, socketPath: '/tmp/kiv-companion-origin-a/origin.sock' }
  const guarded = { connector, tokenFile: join(folder, 'token'), target, port }
  const ended = runGuardian({ ...guardianArguments(asArguments(guarded)), owner })
  const noted = async (name: string) => {
    while (!existsSync(join(folder, name))) await sleep(5)
    return readFileSync(join(folder, name), 'utf8').trim()
  }
  return { guarded, owner, ended, noted, port }
}

test('a connector that ends takes its guardian along, with its code', async (t) => {
  process.env.KIV_TEST_SECRET = 'secret'
  t.after(() => delete process.env.KIV_TEST_SECRET)
  const { ended, noted, port, guarded } = await run(t, 'echo "$@" > given; env > environment; exit 3')
  assert.equal(await ended, 3)
  assert.equal(
    await noted('given'),
    `tunnel --no-autoupdate --loglevel info --output json run --token-file ${guarded.tokenFile}`,
  )
  assert.ok(!(await noted('environment')).includes('secret'))
  assert.ok(await isFree(port))
  assert.notEqual(await runGuardian({ ...guarded, connector: '/none', owner: new PassThrough() }), 0)
})

test('the port stays taken until a connector has ended that doesn’t want to, once the app is gone', async (t) => {
  const script = `trap 'echo > asked' TERM; echo $$ > pid; while :; do sleep 0.02; done`
  const { ended, noted, port, owner } = await run(t, script)
  const pid = Number(await noted('pid'))
  assert.equal(await isFree(port), false)
  owner.end()
  await noted('asked')
  assert.deepEqual([isAlive(pid), await isFree(port)], [true, false])
  assert.equal(await ended, 0)
  assert.deepEqual([isAlive(pid), await isFree(port)], [false, true])
})

test('a connector ends with its guardian also where that is killed', async (t) => {
  const { guarded, owner, ended, noted } = await run(t, 'echo $$ >> pids; while :; do sleep 0.02; done')
  await noted('pids')
  owner.end()
  await ended
  const main = join(import.meta.dirname, 'guardian-main.ts')
  const guardian = spawn(process.execPath, [main, ...asArguments(guarded)], { stdio: ['pipe', 'ignore', 'inherit'] })
  const pids = async () => (await noted('pids')).split('\n')
  while ((await pids()).length < 2) await sleep(5)
  guardian.kill('SIGKILL')
  const pid = Number((await pids())[1])
  while (isAlive(pid)) await sleep(5)
})

test('a guardian that is told of anything unsound begins nothing', () => {
  const good = ['/connector', '/token', '/tmp/kiv-companion-origin-a/origin.sock', '5', '8812']
  assert.equal(guardianArguments(good).port, 8812)
  const cases: [number, string][] = [
    [0, 'connector'],
    [1, ''],
    [2, '/tmp/other/origin.sock'],
    [3, '0'],
    [4, '65536'],
  ]
  for (const [at, wrong] of cases) assert.throws(() => guardianArguments(good.with(at, wrong)), wrong)
  assert.throws(() => guardianArguments(good.slice(1)))
})
