import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { installPackageElevated } from './elevated-install.ts'
import { wayToInstall } from './install-ways.ts'
import { packageInstallCommand, packageManagerFor } from './system-packages.ts'

/** A computer with these programs, and a package that was downloaded there. */
function computer(t: TestContext, programs: Readonly<Record<string, string>>, packageType = 'deb') {
  const folder = mkdtempSync(join(tmpdir(), 'o’brien $(echo bad) '))
  t.after(() => rmSync(folder, { recursive: true }))
  const [bin, temporary] = [join(folder, 'bin'), join(folder, 'temporary')]
  mkdirSync(bin)
  mkdirSync(temporary)
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(bin, name), 0o755)
  }
  const path = join(folder, `it's;new.${packageType}`)
  writeFileSync(path, 'new')
  const sha512 = createHash('sha512').update('new').digest('hex')
  const seen = { restarts: 0, copied: '', terminals: 0 }
  const way = (env: NodeJS.ProcessEnv = {}) =>
    wayToInstall({
      client: {
        packageType,
        portable: 'https://makers/Marlzelk.AppImage',
        pkexec: join(bin, 'pkexec'),
        downloaded: () => ({ path, sha512 }),
        quitAndInstall() {},
      },
      restart() {
        seen.restarts += 1
      },
      copy: async (text) => {
        seen.copied = text
      },
      async openTerminal() {
        seen.terminals += 1
        return true
      },
      env: { PATH: bin, DISPLAY: ':0', ...env },
      log() {},
    })
  const read = (name: string) => readFileSync(join(folder, name), 'utf8')
  return { way, seen, path, folder, bin, temporary, read }
}

/** Asks nothing, and runs the rest as the real one does. */
const YES = 'cd "$(dirname "$0")/.." && PATH="$PWD/bin:$PATH" TMPDIR="$PWD/temporary" exec "$@"'
const NOTES = `{ printf '%s\\n' "$DEBIAN_FRONTEND $(umask)" "$@"; for last; do :; done; stat -c %a "$last" "$(dirname "$last")"; cat "$last"; } >installed`

test('a Debian package is installed behind one question, as a copy that nobody else can change', async (t) => {
  const { way, seen, read, temporary } = computer(t, { pkexec: YES, 'apt-get': NOTES })
  assert.equal(await way().run(), 'restarts')
  const [interface_, ...args] = read('installed').split('\n')
  assert.deepEqual(
    [interface_, args.slice(0, 4), args.slice(5)],
    ['noninteractive 0022', ['install', '-y', '-o', 'Dpkg::Options::=--force-confold'], ['644', '755', 'new']],
  )
  assert.match(args[4] ?? '', /\/temporary\/[^/]+\/update\.deb$/)
  assert.deepEqual(readdirSync(temporary), [])
  assert.deepEqual(seen, { restarts: 1, copied: '', terminals: 0 })
})

test('how the question ends says what comes next', async (t) => {
  const ends: [pkexec: string, aptGet: string, next: string, why?: RegExp][] = [
    ['exit 126', '', 'declined'],
    ['exit 127', '', 'by hand', /administrator rights/],
    [YES, 'echo "W: noise" >&2; echo "E: lock" >&2; exit 100', 'by hand', /did not finish: E: lock$/],
  ]
  for (const [pkexec, aptGet, next, why] of ends) {
    const { way, seen, path } = computer(t, { pkexec, 'apt-get': aptGet })
    const end = await way().run()
    if (next === 'declined') assert.equal(end, 'declined')
    else assert.match(Object(end).message, why ?? /./)
    assert.equal(seen.copied, next === 'declined' ? '' : packageInstallCommand('deb', path))
    assert.equal(seen.restarts, 0)
  }
})

test('nobody waits for ever for the answer; an install that has begun goes on to its own end', async (t) => {
  const clock = createMadeUpClock()
  const wait = 'cd "$(dirname "$0")/.." && until [ -e go ]; do sleep 0.02; done'
  const { path, bin, folder } = computer(t, { pkexec: wait })
  const install = () => installPackageElevated({ path, sha512: '', pkexec: join(bin, 'pkexec'), clock })
  const asked = install()
  await clock.pass(900_000)
  assert.match(Object(await asked).words.message, /did not finish: The install took too long/)

  t.mock.method(process, 'kill', () => {
    throw new Error('kill EPERM')
  })
  const begun = install()
  await clock.pass(900_000)
  writeFileSync(join(folder, 'go'), '')
  assert.deepEqual(await begun, { ok: true })
})

test('an install that has begun goes on also when the app ends meanwhile', async (t) => {
  const aptGet = 'touch begun; until [ -e go ]; do sleep 0.02; done; echo "W: noise" >&2; touch installed'
  const { path, bin, folder } = computer(t, { pkexec: YES, 'apt-get': aptGet })
  const given = { path, sha512: createHash('sha512').update('new').digest('hex'), pkexec: join(bin, 'pkexec') }
  const app = `
    import { existsSync } from 'node:fs'
    import { installPackageElevated } from ${JSON.stringify(import.meta.resolve('./elevated-install.ts'))}
    void installPackageElevated(${JSON.stringify(given)})
    setInterval(() => existsSync('begun') && process.exit(), 20)
  `
  execFileSync(process.execPath, ['--input-type=module', '-e', app], { cwd: folder, stdio: 'ignore' })
  writeFileSync(join(folder, 'go'), '')
  await until('the install', () => readdirSync(folder).includes('installed'), 5_000)
})

test('a package that was changed since is neither installed nor handed over', async (t) => {
  const { way, seen, path, folder, temporary } = computer(t, { pkexec: YES, 'apt-get': NOTES })
  writeFileSync(path, 'bad')
  await assert.rejects(way().run(), /did not match its checksum/)
  assert.deepEqual([seen.copied, readdirSync(temporary), readdirSync(folder).includes('installed')], ['', [], false])
  rmSync(path)
  await assert.rejects(way().run(), /no longer available/)
})

test('whoever can’t be asked gets one command that works there, and where none does, the way to another package', async (t) => {
  const debian = computer(t, { pkexec: YES, 'apt-get': NOTES, sudo: 'exec "$@"' })
  for (const env of [{ KIV_UPDATE_INSTALL: 'terminal' }, { DISPLAY: '' }]) {
    assert.equal(debian.way(env).mode, 'handoff')
    assert.deepEqual(await debian.way(env).run(), { command: debian.seen.copied, terminalOpened: true })
  }
  const inTerminal = { cwd: debian.folder, env: { PATH: `${debian.bin}:/usr/bin:/bin` } }
  execFileSync('/bin/sh', ['-c', debian.seen.copied], inTerminal)
  assert.deepEqual(debian.read('installed').split('\n').slice(1, 4), ['install', '-y', debian.path])

  const write = `printf '%s\\n' "$(basename "$0")" "$@" >installed`
  for (const [managers, expected] of [
    [
      ['dnf', 'rpm'],
      ['dnf', 'install', '--nogpgcheck', '-y'],
    ],
    [
      ['zypper', 'rpm'],
      ['zypper', '--non-interactive', '--no-refresh', 'install', '--allow-unsigned-rpm', '-f'],
    ],
    [['rpm'], ['rpm', '-Uvh', '--replacepkgs', '--replacefiles']],
  ] as const) {
    const programs = Object.fromEntries(managers.map((name) => [name, write]))
    const fedora = computer(t, { ...programs, sudo: 'exec "$@"' }, 'rpm')
    await fedora.way().run()
    const env = { PATH: `${fedora.bin}:/usr/bin:/bin` }
    execFileSync('/bin/sh', ['-c', fedora.seen.copied], { cwd: fedora.folder, env })
    assert.deepEqual(fedora.read('installed').trimEnd().split('\n'), [...expected, fedora.path])
  }

  const arch = computer(t, { pacman: '' })
  await assert.rejects(
    arch.way().run(),
    /no apt-get, so it cannot install a deb .*https:\/\/makers\/Marlzelk\.AppImage$/,
  )
  assert.deepEqual(arch.seen, { restarts: 0, copied: '', terminals: 0 })
  assert.deepEqual(
    ['toString', 'AppImage'].map((type) => packageManagerFor(type)),
    [undefined, undefined],
  )
})
