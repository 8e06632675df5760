import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { isFolder, sshTarget } from './allowed.ts'
import { readInput } from './install-input.ts'
import { parseLine } from './script-lines.ts'
import { serviceFile, serviceLayout, serviceNames } from './service-files.ts'
import { preflightVerdict } from './verdict.ts'
import { compareVersions } from './version-order.ts'

test('only a name or a user at an address is somewhere to go, and only a folder in the home one to install in', () => {
  for (const [typed, target] of [
    [' zelk@192.168.1.20 ', 'zelk@192.168.1.20'],
    ['mini', 'mini'],
    ['root@fe80::1', 'root@fe80::1'],
  ] as const)
    assert.deepEqual(sshTarget(typed), { ok: true, target, host: target.split('@').at(-1) })
  const refused = { empty: ['', ' ', 7], user: ['@host', '-l@host'], host: ['-oProxyCommand=x', 'a b', 'me@$(id)'] }
  refused.host.push('host;rm', 'me@-p', 'me@', 'a'.repeat(200), 'me@host:22', '`id`', 'mini\nx')
  for (const [problem, all] of Object.entries(refused))
    for (const typed of all) assert.deepEqual(sshTarget(typed), { ok: false, problem }, String(typed))

  assert.deepEqual(readInput('attic'), { target: '', name: '' })
  assert.equal(readInput({ target: 'attic', port: '80' }).port, undefined)

  for (const folder of ['.marlzelk-server', 'apps/zelk', '..x']) assert.ok(isFolder(folder), folder)
  for (const folder of ['../x', '/abs', 'a/../b', 'a/..', 'a b', '$HOME', 'a;b', '', './a', 'a/', 'a\n'])
    assert.ok(!isFolder(folder), folder)
})

const LINUX = {
  ...{ os: 'Linux', arch: 'x86_64', libc: 'glibc', home: '/home/zelk', exec: 'yes', disk_mb: '40000', fetch: 'curl' },
  ...{ sha: 'sha256sum', tar: 'yes', systemd_user: 'yes', linger: 'no', tailscale: 'yes', installed: 'none' },
}
test('a machine is refused for the first thing that it lacks', () => {
  const verdict = (facts: object) => preflightVerdict(new Map(Object.entries(facts)))
  const notes = ['linger', 'tailscale']
  assert.deepEqual(verdict(LINUX), { ok: true, keep: 'systemd', platform: 'linux-x64', notes })
  const mac = { os: 'Darwin', arch: 'arm64', home: '/Users/zelk', sha: 'shasum' }
  assert.deepEqual(verdict(mac), { ok: true, keep: 'launchd', platform: 'darwin-arm64', notes: [] })
  for (const [change, blocker] of [
    [{ os: 'FreeBSD', arch: 'armv7l' }, 'os'],
    [{ arch: 'armv7l' }, 'arch'],
    [{ libc: 'musl' }, 'musl'],
    [{ home: '/' }, 'home'],
    [{ exec: 'no' }, 'noexec'],
    [{ exec: 'unknown' }, undefined],
    [{ disk_mb: '700' }, 'disk'],
    [{ disk_mb: '' }, 'disk'],
    [{ disk_mb: '700', installed: '0.1.0' }, undefined],
    [{ disk_mb: '300', installed: '0.1.0', reclaim_mb: 'lots' }, 'disk'],
    [{ disk_mb: '300', installed: '0.1.0', reclaim_mb: '400' }, undefined],
    [{ fetch: 'none' }, 'fetch'],
    [{ sha: 'none' }, 'tools'],
    [{ systemd_user: 'no' }, 'systemd'],
  ] as const) {
    const found = verdict({ ...LINUX, ...change })
    assert.equal(found.ok ? undefined : found.blocker, blocker, JSON.stringify(change))
  }
})

test('versions stand in one order, and what is none in no order', () => {
  const order = [
    '0.1.9',
    '0.1.99',
    '0.1.100',
    '1.0.0-1',
    '1.0.0-alpha',
    '1.0.0-alpha.2',
    '1.0.0-alpha.10',
    '1.0.0-beta',
  ]
  order.push('1.0.0', '3.0.0-beta.1')
  for (const [at, one] of order.entries())
    for (const [there, other] of order.entries())
      assert.equal(compareVersions(one, other), Math.sign(at - there), `${one} ${other}`)
  assert.equal(compareVersions('1.0.0+build', '1.0.0'), 0)
  for (const none of ['', 'none', '1.2', 'v1.2.3', undefined]) assert.equal(compareVersions(none, '1.2.3'), undefined)
})

test('what scripts say is read without what would let somebody in', () => {
  const detail = 'code ABCD-EFGH-2345, kiv_session_abcdefgh1234'
  const told = { kind: 'fail', code: 'start', detail: 'code ····-····-····, kiv_…' }
  assert.deepEqual(parseLine(`@@fail start ${detail}`), told)
  assert.deepEqual(parseLine('@@fact port=8799'), { kind: 'fact', key: 'port', value: '8799' })
  for (const noise of ['npm warn deprecated', 'a @@done', '@@step A']) assert.equal(parseLine(noise), undefined)
})

test('a service finds its server, whatever the home folder is called', () => {
  const layoutIn = (home: string, folder = '.marlzelk-server') =>
    serviceLayout({ home, folder, nodeVersion: '24.22.0' })
  const unit = serviceFile.systemd(layoutIn(`/home/it's 100% "$me"`))
  const root = `/home/it's 100%% \\"$me\\"/.marlzelk-server`
  assert.ok(unit.includes(`\nExecStart="${root.replace('$', '$$$$')}/node/24.22.0/bin/node" "`), unit)
  assert.ok(unit.includes(`\nEnvironment="KIV_DATA_DIR=${root}/data"\n`), unit)

  const folder = mkdtempSync(join(tmpdir(), 'unit-'))
  const file = join(folder, 'marlzelk-server.service')
  // It also looks whether the program is there.
  writeFileSync(file, unit.replace(/^ExecStart="[^"]*(?:\\"[^"]*)*"/m, 'ExecStart="/bin/sh"'))
  const judged = spawnSync('systemd-analyze', ['verify', '--user', file], { encoding: 'utf8' })
  rmSync(folder, { recursive: true })
  // Not every machine has it.
  if (!judged.error) assert.doesNotMatch(judged.stderr, /marlzelk-server/)

  const agent = serviceFile.launchd(layoutIn('/Users/a&b <c>', 'apps/second'))
  assert.ok(agent.includes('<string>/Users/a&amp;b &lt;c&gt;/apps/second/data</string>'), agent)
  assert.ok(agent.includes(`<string>${serviceNames('apps/second').launchd}</string>`), agent)
  assert.throws(() => layoutIn('/home/a\nb'), /line break/)
})
