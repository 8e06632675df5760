import assert from 'node:assert/strict'
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { startOwnBus, until } from './own-bus.ts'
import { createPower } from './power.ts'

async function world(t: TestContext) {
  const own = await startOwnBus(t)
  const bus = own.connect()
  const env: NodeJS.ProcessEnv = { PATH: own.folder }
  return { ...own, env, power: createPower({ system: bus, session: bus, idle: () => 3, app: 'App', env }) }
}

test('lock, sleep and mains come from the login manager and the power service', async (t) => {
  const { serve, power } = await world(t)
  const session = '/org/freedesktop/login1/session/_31'
  const manager = '/org/freedesktop/login1'
  const login = await serve('org.freedesktop.login1', {
    [manager]: {
      name: 'org.freedesktop.login1.Manager',
      methods: { GetSession: { in: { id: 's' }, out: { path: 'o' }, handler: () => session } },
      signals: { PrepareForSleep: { args: { before: 'b' } } },
    },
    [session]: {
      name: 'org.freedesktop.login1.Session',
      properties: { LockedHint: { type: 'b', value: true } },
      signals: { Lock: {}, Unlock: {} },
    },
  })
  const supply = await serve('org.freedesktop.UPower', {
    '/org/freedesktop/UPower': {
      name: 'org.freedesktop.UPower',
      properties: { OnBattery: { type: 'b', value: true } },
    },
  })

  const events: string[] = []
  for (const name of ['suspend', 'resume', 'lock', 'unlock', 'mains', 'battery'] as const) {
    power.on(name, () => events.push(name))
  }
  await power.supplyKnown()
  assert.equal(power.onBattery(), true)
  await until(() => power.screenLocked())
  assert.deepEqual(events, [], 'what is so at the start is no news')

  const change = async (run: () => void) => {
    const before = events.length
    run()
    await until(() => events.length > before)
  }
  const hint = (on: boolean) =>
    login.connection.emitPropertiesChanged(session, 'org.freedesktop.login1.Session', { LockedHint: on })
  await change(() => login.emit(session, 'Unlock'))
  hint(false)
  await change(() => hint(true))
  await change(() => login.emit(manager, 'PrepareForSleep', true))
  await change(() => login.emit(manager, 'PrepareForSleep', false))
  await change(() =>
    supply.connection.emitPropertiesChanged('/org/freedesktop/UPower', 'org.freedesktop.UPower', { OnBattery: false }),
  )
  assert.deepEqual(events, ['unlock', 'lock', 'suspend', 'resume', 'mains'])
  assert.equal(power.onBattery(), false)
})

test('without a login manager the screensaver tells of the lock and keeps the computer awake', async (t) => {
  const { serve, power } = await world(t)
  const path = '/org/freedesktop/ScreenSaver'
  const holds: unknown[] = []
  const screensaver = await serve('org.freedesktop.ScreenSaver', {
    [path]: {
      name: 'org.freedesktop.ScreenSaver',
      methods: {
        GetActive: { out: { active: 'b' }, handler: () => true },
        Inhibit: { in: { app: 's', why: 's' }, out: { cookie: 'u' }, handler: ({ why }) => holds.push(why) },
        UnInhibit: { in: { cookie: 'u' }, handler: ({ cookie }) => void holds.push(cookie) },
      },
      signals: { ActiveChanged: { args: { active: 'b' } } },
    },
  })
  await until(() => power.screenLocked())
  screensaver.emit(path, 'ActiveChanged', false)
  await until(() => !power.screenLocked())

  const hold = power.keepAwake('a download')
  assert.equal(await hold.held(), true)
  hold.end()
  await until(() => holds.length === 2)
  assert.deepEqual(holds, ['a download', 1])
  await screensaver.stop()
  assert.equal(await power.keepAwake('x').held(), false)
})

test('a hold that is ended from outside is told, and GNOME knows of each until it ends', async (t) => {
  const { serve, folder, env, power } = await world(t)
  env.PATH = `${folder}:${process.env.PATH}`
  const stand = join(folder, 'systemd-inhibit')
  writeFileSync(stand, `#!/bin/sh\necho $$ > ${folder}/pid\nshift 4\n"$@"\n:\n`)
  chmodSync(stand, 0o755)
  const path = '/org/gnome/SessionManager'
  const asked: unknown[] = []
  const fields = { app: 's', window: 'u', why: 's', what: 'u' }
  await serve('org.gnome.SessionManager', {
    [path]: {
      name: 'org.gnome.SessionManager',
      methods: {
        Inhibit: { in: fields, out: { cookie: 'u' }, handler: ({ what }) => asked.push(`keep from ${what}`) },
        Uninhibit: { in: { cookie: 'u' }, handler: ({ cookie }) => void asked.push(cookie) },
      },
    },
  })
  const lost: string[] = []
  async function holdUntil(over: () => unknown) {
    const before = asked.length
    const hold = power.keepAwake('a download', () => lost.push('by itself'))
    assert.equal(await hold.held(), true)
    await until(() => asked.length > before)
    await over()
    hold.end()
    await until(() => asked.length > before + 1)
  }
  await holdUntil(() => {
    process.kill(Number(readFileSync(join(folder, 'pid'), 'utf8')), 'SIGKILL')
    return until(() => lost.length === 1)
  })
  await holdUntil(() => {})
  assert.deepEqual(asked, ['keep from 4', 1, 'keep from 4', 3])
  assert.deepEqual(lost, ['by itself'])
})

test('programs of the system hold sleep off until the hold ends, and tell when this computer changes its network', async (t) => {
  const { folder, env, power } = await world(t)
  const seen = join(folder, 'seen')
  const stand = join(folder, 'systemd-inhibit')
  env.PATH = `${folder}:${process.env.PATH}`
  writeFileSync(stand, `#!/bin/sh\necho "$1 $3" > ${seen}\nshift 4\n"$@"\necho ended >> ${seen}\n`)
  chmodSync(stand, 0o755)
  const hold = power.keepAwake('a $(download)')
  assert.equal(await hold.held(), true)
  assert.equal(readFileSync(seen, 'utf8'), '--what=sleep --why=a $(download)\n')
  hold.end()
  await until(() => readFileSync(seen, 'utf8').endsWith('ended\n'))

  // The system also says that an address stays for longer, and what containers do among themselves.
  const told = ['7: vpn0    inet 10.8.0.2 peer 10.8.0.1/32', '9: veth1    inet6 fe80::1/64'].flatMap((line) => [
    line,
    line,
  ])
  const ends = 'Deleted 7: vpn0    inet 10.8.0.2 peer 10.8.0.1/32'
  writeFileSync(join(folder, 'ip'), `#!/bin/sh\nprintf '%s\\n' '${[...told, ends].join("' '")}'\nexec sleep 60\n`)
  chmodSync(join(folder, 'ip'), 0o755)
  let moves = 0
  const unhear = power.onMove(() => {
    moves += 1
  })
  await until(() => moves === 2)
  unhear()
})

test('the computer falls asleep once the work before it is done', async (t) => {
  const { serve, folder, env, power } = await world(t)
  const seen = join(folder, 'seen')
  const lines = () => (existsSync(seen) ? readFileSync(seen, 'utf8').trim().split('\n') : [])
  env.PATH = `${folder}:${process.env.PATH}`
  const stand = join(folder, 'systemd-inhibit')
  writeFileSync(stand, `#!/bin/sh\necho "$4" >> ${seen}\nshift 4\n"$@"\necho ended >> ${seen}\n`)
  chmodSync(stand, 0o755)
  const manager = '/org/freedesktop/login1'
  const login = await serve('org.freedesktop.login1', {
    [manager]: {
      name: 'org.freedesktop.login1.Manager',
      methods: { GetSession: { in: { id: 's' }, out: { path: 'o' }, handler: () => manager } },
      signals: { PrepareForSleep: { args: { before: 'b' } } },
    },
  })
  const work = Promise.withResolvers<void>()
  let begun = false
  const end = power.beforeSleep('bots', () => {
    begun = true
    return work.promise
  })
  await until(() => lines().length === 1)
  await until(() => {
    // Nobody says when a signal is listened for.
    login.emit(manager, 'PrepareForSleep', true)
    return begun
  })
  assert.deepEqual(lines(), ['--mode=delay'])
  work.resolve()
  await until(() => lines().length === 2)
  login.emit(manager, 'PrepareForSleep', false)
  await until(() => lines().length === 3)
  end()
  await until(() => lines().length === 4)
  assert.deepEqual(lines(), ['--mode=delay', 'ended', '--mode=delay', 'ended'])
})
