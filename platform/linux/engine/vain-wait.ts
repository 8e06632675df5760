import { setTimeout as sleep } from 'node:timers/promises'
import { type Bus, daemon } from '../bus/bus.ts'
import type { Engine } from './engine.ts'
import { watchSilence } from './silence.ts'

/** Knows whether somebody has pages read out to them. */
const reading = { service: 'org.a11y.Bus', path: '/org/a11y/bus', face: 'org.freedesktop.DBus.Properties' }
/** For how many milliseconds the engine waits for it at most, and how long it may: just after the login, all is slow. */
const longest = 30_000
const honest = 2000
const looks = 4

/**
 * Before its first window, the engine asks the desktop where to read pages out, unless the screen tells, as it doesn't under
 * Wayland. It stands still until it hears: where a program there hangs, for half a minute. So the app asks the same program,
 * and the next engine needn't: it is told that nobody has pages read out to them. They would hear nothing anyway.
 */
export function endVainWait({
  engine,
  bus,
}: {
  engine: Pick<Engine, 'onUp' | 'pid' | 'startWith'>
  bus: Pick<Bus, 'call'>
}) {
  engine.onUp(async (root) => {
    let isSilent = true
    const heard = () => {
      isSilent = false
    }
    bus.call(reading, 'Get', 'ss', ['org.a11y.Status', 'IsEnabled'], longest).then(heard, heard)
    const silentLooks = watchSilence(engine.pid() ?? 0, () => root.send('Browser.getVersion'))
    while (silentLooks() < looks) {
      await sleep(honest / looks, undefined, { ref: false })
      if (!isSilent || root.ended()) return
    }
    const hasBus = await bus.call(daemon, 'GetId', '', [], honest).then(
      () => true,
      () => false,
    )
    if (!isSilent || root.ended()) return
    if (!hasBus) return engine.startWith({ DBUS_SESSION_BUS_ADDRESS: 'disabled:' })
    engine.startWith({ ACCESSIBILITY_ENABLED: '0' })
  })
}
