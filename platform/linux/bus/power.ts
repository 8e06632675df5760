import { spawn } from 'node:child_process'
import { networkInterfaces } from 'node:os'
import { createEmitter } from '../../emitter.ts'
import type { AwakeHold, Power } from '../../power.ts'
import { virtual, watchAddresses } from './addresses.ts'
import type { Bus, Peer } from './bus.ts'

type PowerEvent = 'suspend' | 'resume' | 'lock' | 'unlock' | 'mains' | 'battery'

const login: Peer = {
  service: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  face: 'org.freedesktop.login1.Manager',
}
const supply: Peer = {
  service: 'org.freedesktop.UPower',
  path: '/org/freedesktop/UPower',
  face: 'org.freedesktop.UPower',
}
const gnome: Peer = {
  service: 'org.gnome.SessionManager',
  path: '/org/gnome/SessionManager',
  face: 'org.gnome.SessionManager',
}
/** Of all that GNOME's session can be kept from. */
const SUSPEND = 4
const screensaver: Peer = {
  service: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  face: 'org.freedesktop.ScreenSaver',
}

/** The computer's power and lock, kept from signals: the first question or listener begins to watch. */
export function createPower({
  system,
  session,
  idle,
  app,
  env,
}: {
  system: Bus
  session: Bus
  idle: Power['idle']
  app: string
  env: NodeJS.ProcessEnv
}): Power {
  const events = createEmitter<Record<PowerEvent, undefined>>()
  let locked = false
  let battery = false
  let watching = false
  let supplyKnown: Promise<unknown> = Promise.resolve()

  return {
    idle,
    screenLocked() {
      watch()
      return locked
    },
    onBattery() {
      watch()
      return battery
    },
    supplyKnown() {
      watch()
      return supplyKnown
    },
    online: () =>
      Object.entries(networkInterfaces()).some(([name, found]) => !virtual.test(name) && found?.some(reaches)),
    onMove: (run) => watchAddresses(run, env),
    keepAwake,
    beforeSleep,
    on(event, run) {
      watch()
      return events.on(event, run)
    },
  }

  function watch() {
    if (watching) return
    watching = true
    system.hear(login, 'PrepareForSleep', ([before]) => events.emit(before ? 'suspend' : 'resume', undefined))
    supplyKnown = watchSupply()
    watchLock()
  }

  async function watchSupply() {
    hearProperty(system, supply, 'OnBattery', (now) => {
      if (now === battery) return
      battery = now
      events.emit(now ? 'battery' : 'mains', undefined)
    })
    battery = (await system.property(supply, 'OnBattery').catch(() => false)) === true
  }

  async function watchLock() {
    const setLocked = (now: boolean) => {
      if (now === locked) return
      locked = now
      events.emit(now ? 'lock' : 'unlock', undefined)
    }
    const [path] = await system.call(login, 'GetSession', 's', ['auto']).catch(() => [])
    if (typeof path !== 'string') {
      session.hear(screensaver, 'ActiveChanged', ([active]) => setLocked(active === true))
      const [active] = await session.call(screensaver, 'GetActive').catch(() => [false])
      locked = active === true
      return
    }
    const own: Peer = { ...login, path, face: 'org.freedesktop.login1.Session' }
    // Lock and Unlock are requests to the screen locker; not every locker also sets the hint.
    system.hear(own, 'Lock', () => setLocked(true))
    system.hear(own, 'Unlock', () => setLocked(false))
    hearProperty(system, own, 'LockedHint', setLocked)
    locked = (await system.property(own, 'LockedHint').catch(() => false)) === true
  }

  function beforeSleep(reason: string, work: () => Promise<unknown>) {
    watch()
    let hold = holdSleep('delay', reason)
    const endings = [
      events.on(
        'suspend',
        () =>
          void work()
            .catch(() => {})
            .finally(hold.end),
      ),
      events.on('resume', () => {
        hold.end()
        hold = holdSleep('delay', reason)
      }),
    ]
    return () => {
      for (const end of endings) end()
      hold.end()
    }
  }

  function holdSleep(mode: 'block' | 'delay', reason: string) {
    // The login manager's hold lasts as long as a file descriptor, which only a program of its own can keep. It ends
    // with its input, so also when this process is killed; that it echoes a byte shows that it has the hold. Should it be
    // ended from outside, the hold is over, though what it runs lives on.
    const holder = spawn(
      'systemd-inhibit',
      ['--what=sleep', `--who=${app}`, `--why=${reason}`, `--mode=${mode}`, 'cat'],
      {
        env,
        stdio: ['pipe', 'pipe', 'ignore'],
      },
    )
    holder.stdin.on('error', () => {})
    const granted = new Promise<boolean>((settle) => {
      holder.stdout.once('data', () => settle(true))
      holder.once('error', () => settle(false))
      holder.once('exit', () => settle(false))
    })
    const end = () => void holder.stdin.end()
    const over = new Promise<void>((settle) => holder.once('exit', () => settle()))
    over.then(end)
    holder.stdin.write('\n')
    return { granted, over, end }
  }

  function keepAwake(reason: string, lost = () => {}): AwakeHold {
    const { granted, over, end } = holdSleep('block', reason)
    // GNOME goes by what its own session is asked, and forgets it with this app's connection.
    const asked = session
      .taken(gnome.service)
      .then((isThere) => (isThere ? inhibit(gnome, 'susu', [app, 0, reason, SUSPEND]) : undefined))
    const last = Promise.all([granted, asked]).then(([isHeld, cookie]) =>
      isHeld || cookie !== undefined ? undefined : inhibit(screensaver, 'ss', [app, reason]),
    )
    let isEnded = false
    over.then(async () => {
      if ((await granted) && !isEnded) lost()
    })
    return {
      held: async () => (await granted) || (await asked) !== undefined || (await last) !== undefined,
      end() {
        isEnded = true
        end()
        release(gnome, 'Uninhibit', asked)
        release(screensaver, 'UnInhibit', last)
      },
    }
  }

  async function inhibit(peer: Peer, signature: string, values: unknown[]) {
    const [cookie] = await session.call(peer, 'Inhibit', signature, values).catch(() => [])
    return typeof cookie === 'number' ? cookie : undefined
  }

  async function release(peer: Peer, member: string, asked: Promise<number | undefined>) {
    const cookie = await asked
    if (cookie !== undefined) await session.call(peer, member, 'u', [cookie]).catch(() => {})
  }
}

const reaches = (found: { internal: boolean; address: string }) =>
  !found.internal && !/^(fe80:|169\.254\.)/i.test(found.address)

function hearProperty(bus: Bus, peer: Peer, name: string, run: (value: boolean) => void) {
  const properties = { ...peer, face: 'org.freedesktop.DBus.Properties' }
  bus.hear(properties, 'PropertiesChanged', ([face, changed]) => {
    const value = face === peer.face && (changed as Record<string, unknown>)[name]
    if (typeof value === 'boolean') run(value)
  })
}
