import assert from 'node:assert/strict'
import { chmodSync, linkSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { inspectDriver } from './inspect-driver.ts'
import { makeDriver, ownFolder, PROBES } from './made-up-driver.ts'
import { type GroupProof, type LookUp, privatePrimaryGroup } from './private-group.ts'
import { driverEnvironment } from './session-environment.ts'
import { validateDriver } from './validate-driver.ts'

const X11 = { XDG_SESSION_TYPE: 'x11', DISPLAY: ':0' }
const me = { uid: process.getuid?.() ?? 0, gid: process.getgid?.() ?? 0, username: 'ana' }
const shared = (): GroupProof => ({ exclusive: false, reason: 'primary-group-shared' })
const outcomeOf = (found: object) => Object(found).reasonCode ?? Object(found).source

test('the driver that the person or the app names counts, good or bad; only along the search path does another follow', async (t) => {
  const folder = ownFolder(t)
  const place = (name: string) => {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    return makeDriver(join(folder, name))
  }
  const [own, bundled, first, second] = ['own/cua-driver', 'app/cua-driver', 'a/cua-driver', 'b/cua-driver'].map(place)
  const env = { ...X11, PATH: `${folder}/a:${folder}/b:/usr/bin:/bin` }
  const ask = (more: object, asked: object = {}) =>
    inspectDriver({ env: { ...env, ...more }, home: folder, fetchProof: async () => shared(), ...asked }).then(
      outcomeOf,
    )

  assert.equal(await ask({ CUA_DRIVER_PATH: own }, { bundled }), 'environment')
  assert.equal(await ask({}, { bundled }), 'bundled')
  assert.equal(await ask({}), 'path')
  for (const bad of [own, bundled, first]) chmodSync(bad as string, 0o777)
  assert.equal(await ask({ CUA_DRIVER_PATH: own }, { bundled }), 'unsafe-driver-permissions')
  assert.equal(await ask({}, { bundled }), 'unsafe-driver-permissions')
  assert.equal(await ask({}), 'path')
  chmodSync(second as string, 0o644)
  assert.equal(await ask({}), 'unsafe-driver-permissions')
  place('.local/bin/cua-driver')
  assert.equal(await ask({}), 'user-local')
})

test('no driver runs that somebody else could have put there, or could exchange', (t) => {
  const folder = ownFolder(t)
  mkdirSync(join(folder, 'in'))
  const path = makeDriver(join(folder, 'in/cua-driver'))
  const check = (candidate = path, proof = shared) => {
    const found = validateDriver(candidate, { person: me, proof })
    return found.status === 'found' ? 'found' : found.message.replaceAll(folder, '')
  }
  assert.equal(check(), 'found')
  chmodSync(join(folder, 'in'), 0o777)
  assert.equal(check(), 'Cua Driver path is world-writable: /in')
  chmodSync(join(folder, 'in'), 0o775)
  assert.match(check(), /group-writable and its group could not be proven private: \/in$/)
  assert.equal(
    check(path, () => ({ exclusive: true, gid: me.gid, name: 'ana' })),
    'found',
  )
  chmodSync(join(folder, 'in'), 0o755)

  symlinkSync(join(folder, 'in'), join(folder, 'linked'))
  symlinkSync(path, join(folder, 'link'))
  assert.match(check(join(folder, 'linked/cua-driver')), /world-writable: \/linked$/)
  assert.equal(check(join(folder, 'link')), 'found')
  assert.equal(check('cua-driver'), 'Cua Driver path must be absolute.')
  assert.equal(check(folder), 'Cua Driver must resolve to a regular file.')
  assert.equal(check(join(folder, 'none')), 'Cua Driver was not found at /none.')

  // While the group was asked for, the file became another one.
  chmodSync(join(folder, 'in'), 0o775)
  const swap = () => {
    linkSync(path, `${path}.old`)
    writeFileSync(`${path}.new`, '', { mode: 0o755 })
    renameSync(`${path}.new`, path)
    return { exclusive: true, gid: me.gid, name: 'ana' } as const
  }
  assert.equal(check(path, swap), 'Cua Driver changed while it was being validated.')
})

test('a group is private when the system knows of nobody else in it', async () => {
  const account = (name: string, uid: number, gid: number) => `${name}:x:${uid}:${gid}::/:/bin/sh`
  const root = account('root', 0, 0)
  const prove = (group: string, accounts: string) => {
    const lookUp: LookUp = async (what) => ({ text: what === 'group' ? group : accounts })
    return privatePrimaryGroup({ uid: 7, gid: 8, username: 'ana' }, lookUp)
  }
  const reasonOf = async (group: string, accounts: string) => Object(await prove(group, accounts)).reason
  const alone = `${root}\n${account('ana', 7, 8)}\n`
  assert.deepEqual(await prove('ana:x:8:\n', alone), { exclusive: true, gid: 8, name: 'ana' })
  assert.equal(await reasonOf('staff:x:8:\n', alone), 'primary-group-not-private')
  assert.equal(await reasonOf('ana:x:8:ana,bo\n', alone), 'primary-group-shared')
  assert.equal(await reasonOf('ana:x:8:\n', `${alone}${account('bo', 9, 8)}\n`), 'primary-group-shared')
  assert.equal(await reasonOf('ana:x:8:\n', `${alone}broken\n`), 'lookup-malformed')
})

test('only a driver of this kind that finds a desktop it can work on may run, and the person reads why another may not', async (t) => {
  const path = join(ownFolder(t), 'cua-driver')
  const probes = (label: string, change: object) =>
    PROBES.map((probe) => (probe.label === label ? { ...probe, ...change } : probe))
  const rows: [Parameters<typeof makeDriver>[1], string][] = [
    [{}, 'environment'],
    [{ version: '0.63.4' }, 'Cua Driver 0.63.4 is not supported; install 0.63.3.'],
    [{ manifest: { schema_version: 1 } }, 'Cua Driver manifest schema 1 is not supported.'],
    [
      { manifest: { mcp_invocation: { command: path, args: ['mcp', 'x'] } } },
      'Cua Driver returned an unsupported MCP contract.',
    ],
    [
      { manifest: { mcp_invocation: { command: '/bin/sh', args: ['mcp'] } } },
      'Cua Driver MCP command does not match the verified binary.',
    ],
    [{ report: { ok: false } }, 'Cua Driver diagnostics reported an error.'],
    [{ before: '[ $1 != doctor ] || trap "exit 1" EXIT' }, 'Cua Driver diagnostics failed.'],
    [
      { report: { probes: probes('AT-SPI', { status: 'warn' }) } },
      'Cua Driver could not reach the AT-SPI accessibility bus.',
    ],
    [
      { report: { probes: probes('display server', { message: 'X11' }) } },
      'Cua Driver did not confirm an Xorg display.',
    ],
    [
      { report: { probes: PROBES.filter(({ label }) => label !== 'X11 connection') } },
      'Cua Driver could not verify the Xorg session.',
    ],
    [{ before: 'head -c 600000 /dev/zero' }, 'Cua Driver returned too much diagnostic output.'],
    [{ before: '[ $1 != manifest ] || exec echo "[]"' }, 'Cua Driver manifest returned an invalid JSON object.'],
  ]
  for (const [wish, told] of rows) {
    makeDriver(path, wish)
    const found = await inspectDriver({ env: { ...X11, PATH: process.env.PATH, CUA_DRIVER_PATH: path } })
    assert.equal(Object(found).message ?? outcomeOf(found), told)
  }
})

test('each desktop gets its own answer, and Omarchy its own driver when that fits the plugin', async (t) => {
  const folder = ownFolder(t)
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 })
    return join(folder, name)
  }
  const status = {
    name: 'cua-hyprland-plugin',
    state: 'input_v3_candidate',
    configured: true,
    abi: { match: true },
    transport: { ready: true },
    input: { transport_ready: true, protocol: 3 },
  }
  const wayland = (message: string) => ({ report: { probes: [{ ...PROBES[0], message }, PROBES[2]] } })
  const driver = makeDriver(join(folder, 'system-driver'), { version: '0.63.4', ...wayland('Wayland wayland-1') })
  const bundled = makeDriver(join(folder, 'cua-driver'), wayland('Wayland wayland-1'))
  const plugin = (told: object) => program('hyprctl', `echo '${JSON.stringify(told)}'`)
  const packaged = (version: string) => program('pacman', `echo "$2 is owned by cua-driver-bin ${version}"`)
  const programs = { hyprctl: plugin(status), pacman: packaged('1:0.63.4-2'), driver }
  const ask = (env: NodeJS.ProcessEnv, more: object = {}) =>
    inspectDriver({ env: { PATH: process.env.PATH, ...env }, bundled, programs, ...more }).then(outcomeOf)
  const onHyprland = {
    XDG_SESSION_TYPE: 'wayland',
    WAYLAND_DISPLAY: 'wayland-1',
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/run/bus',
    HYPRLAND_INSTANCE_SIGNATURE: 'abc_1',
    XDG_CURRENT_DESKTOP: 'Hyprland',
  }

  assert.equal(await ask({ DISPLAY: ':0' }), 'desktop-session-required')
  assert.equal(await ask({ XDG_SESSION_TYPE: 'xorg' }), 'display-unavailable')
  assert.equal(await ask({ ...onHyprland, XDG_CURRENT_DESKTOP: 'KDE' }), 'wayland-compositor-unsupported')
  assert.equal(await ask({ ...onHyprland, DBUS_SESSION_BUS_ADDRESS: '' }), 'wayland-session-unavailable')
  assert.equal(await ask(X11, { architecture: 'arm64' }), 'unsupported-architecture')
  // Only root's own driver counts as the system's.
  const isRoot = process.getuid?.() === 0
  assert.equal(await ask(onHyprland), isRoot ? 'system-package' : 'bundled')
  packaged('1:0.63.3-2')
  assert.equal(await ask(onHyprland), 'bundled')
  for (const off of [
    { configured: false },
    { input: { ...status.input, test_only: true } },
    { input: { protocol: 2 } },
  ]) {
    plugin({ ...status, ...off })
    assert.equal(await ask(onHyprland), 'linux-hyprland-plugin-required')
  }
})

test('the driver learns where the desktop is, and nothing that changes how programs load', () => {
  const env = driverEnvironment({
    PATH: 'bin::/usr/bin:/usr//bin:/opt/x/../y',
    LD_PRELOAD: '/evil.so',
    NODE_OPTIONS: '--import=x',
    LC_TIME: 'de_DE',
    DISPLAY: ':0',
    CUA_DRIVER_RS_TELEMETRY_ENABLED: 'true',
  })
  assert.deepEqual(env, {
    PATH: '/usr/bin:/opt/y',
    LC_TIME: 'de_DE',
    DISPLAY: ':0',
    CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false',
    CUA_DRIVER_RS_UPDATE_CHECK: 'false',
  })
})
