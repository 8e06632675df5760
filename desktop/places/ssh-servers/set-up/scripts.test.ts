import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { until } from '../../../../test/support/app.ts'
import { parseLine } from './script-lines.ts'
import { installScript, NODE_PIN, preflightScript, startScript, uninstallScript } from './scripts.ts'
import { serviceLayout } from './service-files.ts'

const SHELLS = ['dash', 'bash'] as const
const ENTRY = 'node_modules/marlzelk/dist-server/marlzelk.js'

/** Its registry is the file `published` in the home folder: one version a line, the newest last. */
const NPM = `#!/bin/sh
case "$*" in
  'config get registry'*--userconfig*) echo https://usual.example/ ;;
  'config get registry'*) sed 's/^registry=//' "$HOME/.npmrc" 2>/dev/null || echo https://usual.example ;;
  'view marlzelk@'*) grep -Fx "\${2#*@}" "$HOME/published" ;;
  'view marlzelk version') tail -n 1 "$HOME/published" ;;
  install*)
    for last in "$@"; do :; done
    [ ! -e "$HOME/slow" ] || { : >"$HOME/installing"; while [ -e "$HOME/slow" ]; do sleep 0.05; done; }
    [ ! -e "$HOME/broken" ] || { echo 'npm: no such luck' >&2; exit 1; }
    mkdir -p "$npm_config_cache" "$3/node_modules/marlzelk/dist-server"
    echo '  "version": "'"\${last#*@}"'",' >"$3/node_modules/marlzelk/package.json"
    : >"$3/${ENTRY}" ;;
esac
`

/** A machine of the person's own, with the server's runtime in place. */
function machine(t: TestContext, shell: (typeof SHELLS)[number], folder = '.marlzelk-server') {
  const home = mkdtempSync(join(tmpdir(), 'it’s $HOME '))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const root = join(home, folder)
  const at = (...names: string[]) => join(root, ...names)
  const file = (path: string, text: string, mode = 0o600) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text, { mode })
  }
  const bin = at('node', NODE_PIN.version, 'bin')
  file(join(bin, 'npm'), NPM, 0o700)
  symlinkSync(process.execPath, join(bin, 'node'))
  file(join(home, '.npmrc'), 'registry=https://own.example\n')
  file(join(home, 'published'), '')
  const env = { HOME: home, PATH: `${join(home, 'bin')}:/usr/bin:/bin` }
  const read = (stdout: string) => stdout.split('\n').flatMap((line) => parseLine(line) ?? [])

  return {
    ...{ home, root, at, file, env },
    run(script: string, more: NodeJS.ProcessEnv = {}) {
      const { stdout, stderr, status } = spawnSync(shell, ['-s'], {
        ...{ input: script, encoding: 'utf8', env: { ...env, ...more } },
      })
      const lines = read(stdout)
      const facts = Object.fromEntries(lines.flatMap((line) => (line.kind === 'fact' ? [[line.key, line.value]] : [])))
      const steps = lines.flatMap((line) => (line.kind === 'step' ? [line.step] : []))
      const failure = lines.find((line) => line.kind === 'fail')
      return { status, stderr, facts, steps, failure, isDone: lines.at(-1)?.kind === 'done' }
    },
    /** Starts one and goes on. */
    begin(script: string) {
      const child = spawn(shell, ['-s'], { env, stdio: ['pipe', 'pipe', 'inherit'] })
      child.stdin.end(script)
      const ended = new Promise<number | null>((done) => child.once('exit', done))
      return { child, ended }
    },
    publish: (...versions: string[]) => writeFileSync(join(home, 'published'), `${versions.join('\n')}\n`),
    /** A version that is there without having come from anywhere. */
    put(version: string, size = 0) {
      file(at('app', version, ENTRY), 'x'.repeat(size))
      file(at('app', version, 'node_modules/marlzelk/package.json'), `{\n  "version": "${version}"\n}\n`)
    },
    versions: () => readdirSync(at('app')).sort(),
    links: () => ['current', 'previous'].map((name) => (existsSync(at(name)) ? readlinkSync(at(name)) : undefined)),
  }
}

const install = (version: string, more: Partial<Parameters<typeof installScript>[0]> = {}) =>
  installScript({ version, platform: 'linux-x64', lockWaitSeconds: 1, ...more })

for (const shell of SHELLS) {
  test(`${shell}: a look at a machine finds what is there and changes nothing`, (t) => {
    const { run, put, at, file } = machine(t, shell)
    for (const version of ['0.1.180', '0.1.181', '0.1.192', '0.1.199', '3.0.0-beta.1']) put(version, 3_000_000)
    symlinkSync('app/3.0.0-beta.1', at('current'))
    symlinkSync('app/0.1.192', at('previous'))
    file(at('port'), '64999\n')
    const { facts, isDone, stderr } = run(preflightScript({ version: '0.1.199' }))
    const { installed, port, exec, running, user } = facts
    assert.deepEqual([isDone, stderr, installed, port, exec, running], [true, '', '3.0.0-beta.1', '64999', 'yes', 'no'])
    assert.ok(['5', '6'].includes(facts.reclaim_mb ?? '') && Number(facts.disk_mb) > 0 && user, JSON.stringify(facts))
    assert.equal(readdirSync(at('app')).length, 5)
    assert.ok(!existsSync(at('.exec-check')))
  })

  test(`${shell}: of all versions, the one that runs and the one before stay`, (t) => {
    const { run, put, at, file, versions, links, publish } = machine(t, shell)
    const others = ['0', '1..2', '1.2', '1.2.3.4', 'notes']
    // As a full disk leaves them.
    file(at('install-id'), '')
    file(at('port'), '')
    assert.equal(run(preflightScript()).facts.port, 'none')
    for (const name of ['0.1.180', '0.1.182.partial', ...others]) file(at('app', name, 'file'), '')
    const outside = at('..', 'elsewhere')
    file(join(outside, 'file'), '')
    symlinkSync(outside, at('app/0.5.0'))
    const news = ['0.1.191', '0.1.192', '0.1.193']
    publish(...news)
    const ids = news.map((version) => {
      const { facts, steps, isDone, stderr } = run(install(version))
      assert.deepEqual([isDone, steps, facts.version, stderr], [true, ['package'], version, ''])
      rmSync(at('.unproved'), { force: true })
      assert.match(facts.port ?? '', /^\d{4,5}$/)
      return facts.install_id
    })
    assert.match(ids[0] ?? '', /^[\da-f]{32}$/)
    const again = run(install('0.1.193'))
    assert.deepEqual([again.steps, new Set([...ids, again.facts.install_id]).size], [[], 1])
    assert.deepEqual(versions(), [...others, '0.1.192', '0.1.193', '0.5.0'].sort())
    assert.deepEqual(links(), ['app/0.1.193', 'app/0.1.192'])
    assert.deepEqual([existsSync(join(outside, 'file')), existsSync(at('npm-cache'))], [true, false])

    // Whoever copied the folder has folders in place of its links.
    rmSync(at('previous'))
    put('../previous')
    const copied = run(install('0.1.193')).failure
    assert.match(copied?.kind === 'fail' ? copied.detail : '', /previous isn't a link the install made/)
    assert.ok(!existsSync(at('.lock')))
  })

  test(`${shell}: no older version comes over a newer one, and none from a registry that isn’t the person’s`, (t) => {
    const { home, run, at, versions, publish, put } = machine(t, shell)
    const came = (version: string, floor?: string) => {
      const { facts, failure } = run(install(version, { floor }))
      return facts.version ?? (failure?.kind === 'fail' && failure.code)
    }
    publish('0.1.190', '0.1.195')
    assert.equal(came('0.1.201'), '0.1.195')
    put('0.1.200')
    assert.equal(came('0.1.201', '0.1.200'), '0.1.200')
    assert.equal(came('0.1.201', '0.1.195-rc.1'), '0.1.195')
    rmSync(at('app'), { recursive: true })
    assert.equal(came('0.1.200', '0.1.200'), 'newerMissing')
    publish('0.1.190', '0.1')
    assert.equal(came('0.1.202'), '0.1.202', 'the registry’s newest is no version')
    assert.deepEqual(versions(), ['0.1.202'])

    publish('0.1.203')
    for (const registry of ['http://usual.example/', '']) {
      writeFileSync(join(home, '.npmrc'), registry)
      assert.equal(came('0.1.203'), 'package')
    }
    assert.deepEqual(versions(), ['0.1.202'])
  })

  test(`${shell}: a run that lives keeps others out, and one that has ended doesn’t`, async (t) => {
    const { run, at, file, home, begin, publish, links } = machine(t, shell)
    publish('1.0.0')
    writeFileSync(join(home, 'slow'), '')
    const { ended, child } = begin(install('1.0.0'))
    child.stdout.resume()
    await until('the installation', () => existsSync(join(home, 'installing')))
    const second = run(install('1.0.0'), { TZ: 'Asia/Tokyo', LC_ALL: 'fr_FR.UTF-8' })
    assert.deepEqual([second.status, second.failure?.kind === 'fail' && second.failure.code], [1, 'busy'])
    assert.equal(run(uninstallScript({ lockWaitSeconds: 1 })).status, 1)
    const start = readFileSync(at('.lock/start'), 'utf8')
    rmSync(join(home, 'slow'))
    assert.deepEqual([await ended, existsSync(at('.lock')), links()[0]], [0, false, 'app/1.0.0'])

    const live = String(process.pid)
    const old = new Date(Date.now() - 2 * 3_600_000)
    for (const [pid, began, when, isBusy] of [
      [live, undefined, old, false],
      [live, '', new Date(), true],
      [live, '', old, false],
      [live, start, new Date(), false],
      ['99999999', '', new Date(), false],
      ['', '', new Date(), true],
      ['', '', old, false],
    ] as const) {
      file(at('.lock/start'), began ?? '')
      if (pid) file(at('.lock/pid'), `${pid}\n`)
      utimesSync(at('.lock'), when, when)
      const { status } = run(install('1.0.0'))
      assert.deepEqual([status, existsSync(at('.lock'))], isBusy ? [1, true] : [0, false], `${pid} ${began} ${when}`)
      rmSync(at('.lock'), { recursive: true, force: true })
    }
  })

  test(`${shell}: where nobody listens any more, the new version waits for the next run`, async (t) => {
    for (const leave of [
      (child: ReturnType<ReturnType<typeof machine>['begin']>['child']) => child.kill('SIGHUP'),
      (child: ReturnType<ReturnType<typeof machine>['begin']>['child']) => child.stdout.destroy(),
    ]) {
      const { run, at, home, begin, publish, links, versions } = machine(t, shell)
      publish('1.0.0', '2.0.0')
      run(install('1.0.0'))
      writeFileSync(join(home, 'slow'), '')
      const { ended, child } = begin(install('2.0.0'))
      await until('the installation', () => existsSync(join(home, 'installing')))
      leave(child)
      rmSync(join(home, 'slow'))
      assert.deepEqual([await ended, links()[0], versions()], [3, 'app/1.0.0', ['1.0.0', '2.0.0']])
      assert.ok(!existsSync(at('.lock')))
      assert.deepEqual([run(install('2.0.0')).steps, links()], [[], ['app/2.0.0', 'app/1.0.0']])
    }
  })

  test(`${shell}: nothing runs of a script that was cut off`, (t) => {
    const { run, at, file } = machine(t, shell)
    file(at('install-id'), '')
    const script = uninstallScript({ removeData: true })
    const ends = Array.from({ length: 12 }, (_, at) => Math.round((script.length * at) / 12))
    for (const end of [...ends, script.lastIndexOf('exit 0')]) run(script.slice(0, end))
    assert.ok(existsSync(at('node')))
    assert.equal(run(script).isDone, true)
    assert.ok(!existsSync(at()))
  })

  test(`${shell}: what lay in the folder before is neither taken for the server’s nor removed with it`, (t) => {
    const { run, at, file, publish } = machine(t, shell, 'projects')
    const folder = 'projects'
    publish('1.0.0')
    for (const own of ['app/main.ts', 'data/letters', 'logs/2020', 'node/index.js', 'port']) {
      file(at(own), 'mine')
      const { failure } = run(install('1.0.0', { folder }))
      assert.match(failure?.kind === 'fail' ? failure.detail : '', /was there before/, own)
      assert.equal(run(uninstallScript({ folder, removeData: true })).isDone, true)
      assert.equal(readFileSync(at(own), 'utf8'), 'mine')
      rmSync(at(own.split('/')[0] as string), { recursive: true })
    }
  })

  test(`${shell}: another user’s server at the port isn’t the person’s, whatever it says`, async (t) => {
    const { home, run, at, file, publish } = machine(t, shell)
    const server = createServer().listen(0, '127.0.0.1')
    t.after(() => server.close())
    await once(server, 'listening')
    const port = String((server.address() as AddressInfo).port)
    file(join(home, 'bin/curl'), `#!/bin/sh\necho '{"app":"marlzelk"}'\n`, 0o700)
    file(at('install-id'), '')
    file(at('port'), port)
    publish('1.0.0')
    const found = () => [run(preflightScript()).facts.running, run(install('1.0.0')).facts.port === port]
    assert.deepEqual(found(), ['yes', true])
    const bins = [join(home, 'bin'), at('node', NODE_PIN.version, 'bin')]
    for (const bin of bins) file(join(bin, 'id'), '#!/bin/sh\necho 4242\n', 0o700)
    assert.deepEqual(found(), ['no', false])
  })

  test(`${shell}: a new version that doesn’t answer gives way to the one before, and only a new one`, (t) => {
    const folder = 'apps/second'
    const { home, root, run, at, file, publish, links } = machine(t, shell, folder)
    const log = join(home, 'asked')
    file(join(home, 'bin/systemctl'), `#!/bin/sh\necho "$*" >>"$HOME/asked"\n`, 0o700)
    file(join(home, 'bin/loginctl'), '#!/bin/sh\necho Linger=yes\n', 0o700)
    file(join(home, 'bin/journalctl'), '#!/bin/sh\necho "-- No entries --"\n', 0o700)
    const answers = `case $(readlink "$HOME/${folder}/current") in */1.*) echo '{"app":"marlzelk"}' ;; esac`
    file(join(home, 'bin/curl'), `#!/bin/sh\n${answers}\n`, 0o700)
    chmodSync(at(), 0o755)
    file(at('own file'), '')
    const layout = serviceLayout({ home, folder, port: 8801, nodeVersion: NODE_PIN.version })
    const start = startScript('systemd', layout, { folder, port: 8801, waitSeconds: 1 })

    publish('1.0.0', '2.0.0')
    run(install('1.0.0', { folder }))
    file(at('node/20.1.0/bin/node'), '')
    const first = run(start)
    assert.deepEqual([first.isDone, first.facts.linger, readdirSync(at('node'))], [true, 'yes', [NODE_PIN.version]])
    const [unit = ''] = readdirSync(join(home, '.config/systemd/user'))
    assert.match(unit, /^marlzelk-server-[\da-f]{8}\.service$/)
    assert.match(readFileSync(log, 'utf8'), new RegExp(`restart ${unit}`))

    file(at('logs/service.log'), 'it\nbroke\n')
    const newer = run(install('2.0.0', { folder }))
    assert.equal(newer.facts.unproved, 'yes')
    assert.deepEqual(run(start).failure, { kind: 'fail', code: 'rolledBack', detail: 'it broke' })
    assert.equal(links()[0], 'app/1.0.0')

    run(install('2.0.0', { folder }))
    rmSync(at('.unproved'))
    assert.deepEqual(run(start).failure, { kind: 'fail', code: 'start', detail: 'it broke' })
    assert.equal(links()[0], 'app/2.0.0', 'a version that has run before stays')

    file(at('data/store'), '')
    assert.equal(run(uninstallScript({ folder })).isDone, true)
    assert.deepEqual(readdirSync(root).sort(), ['data', 'install-id', 'logs', 'own file'])
    assert.deepEqual(readdirSync(join(home, '.config/systemd/user')), [])
    // Only its Node.js is missing, and its data is its own.
    const again = () => {
      const { failure, steps } = run(install('2.0.0', { folder }))
      return [failure?.kind === 'fail' && failure.code, steps]
    }
    assert.deepEqual(again(), ['checksum', ['node']])
    rmSync(join(home, '.npmrc'))
    assert.deepEqual(again(), ['package', []], 'the server couldn’t come after it')
    assert.equal(run(uninstallScript({ folder, removeData: true })).isDone, true)
    assert.deepEqual(readdirSync(root), ['own file'])
  })
}

test('no value that a shell would read as more than a value gets into a script', () => {
  const layout = serviceLayout({ home: '/home/zelk', nodeVersion: NODE_PIN.version })
  for (const [build, named] of [
    [() => preflightScript({ port: 80 }), 'port'],
    [() => install('1.2.3; rm -rf ~'), 'version'],
    [() => install('1.2.3', { platform: 'linux-armv7' as 'linux-x64' }), 'platform'],
    [() => install('1.2.3', { floor: "1.2.3'" }), 'floor'],
    [() => install('1.2.3', { folder: '../etc' }), 'install folder'],
    [() => uninstallScript({ folder: '$(id)' }), 'install folder'],
    [() => startScript('cron' as 'systemd', layout, { folder: 'zelk', port: 8799 }), 'keep'],
  ] as const)
    assert.throws(build, { message: named })
})
