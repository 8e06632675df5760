import assert from 'node:assert/strict'
import childProcess, { exec, execFile, spawnSync } from 'node:child_process'
import { test } from 'node:test'
import { promisify } from 'node:util'
import { hostKind, programName, watchLaunchWork } from './launch-work.ts'

test('of a program and an address only what everybody knows is kept', () => {
  const programs = [
    ['/usr/sbin/ioreg', false, 'ioreg'],
    ['C:\\Windows\\System32\\REG.exe', false, 'reg'],
    ['/home/ana/app/cua-driver', false, 'cua-driver'],
    ['scutil --proxy', true, 'scutil'],
    ['scutil --proxy', false, 'other'],
    ['/home/ana/My git/tool', true, 'other'],
    ['/home/ana/git/diary', false, 'other'],
    [undefined, false, 'other'],
  ] as const
  for (const [command, shell, name] of programs) assert.equal(programName(command, { shell }), name, command)

  const hosts = [
    ['http://127.0.0.1:8799/api', undefined],
    ['http://[::1]:1', undefined],
    ['https://cloud.marlzelk.example/session?token=1', 'accounts'],
    ['https://ana.cloud.marlzelk.example', 'cloud'],
    ['https://ana.clouds.marlzelk.example', 'cloud'],
    ['https://clouds.marlzelk.example', 'other'],
    ['https://releases.marlzelk.example/feed', 'updates'],
    ['https://releases.marlzelk.example.evil.example', 'other'],
    ['https://intranet/', 'other'],
    ['no address', 'other'],
  ] as const
  for (const [address, kind] of hosts) assert.equal(hostKind(address), kind, address)
})

test('each program and each request off this computer counts once, and nothing does after the end', async () => {
  const { spawnSync: before } = childProcess
  const work = watchLaunchWork()
  spawnSync('id')
  assert.throws(() => childProcess.execFileSync('no-such-program'))
  await promisify(exec)('id -u')
  const { stdout } = await promisify(execFile)('getent', ['--version'])
  assert.match(stdout, /^getent/)
  // Nobody listens there, and a request that fails took its time, too.
  for (const host of ['127.0.0.1', '127.0.0.2']) await assert.rejects(fetch(`http://${host}:45999`))
  work.end()
  spawnSync('id')

  const { children, net } = work.counts()
  const names = children.map(({ name }) => name)
  assert.deepEqual(names, ['id', 'other', 'id', 'getent'])
  assert.deepEqual([Object.keys(net), net.other?.n], [['other'], 1])
  assert.equal(childProcess.spawnSync, before)
})
