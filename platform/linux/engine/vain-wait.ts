import { setTimeout as sleep } from 'node:timers/promises'
import { type Bus, daemon } from '../bus/bus.ts'
import { workOf } from '../processes.ts'
import type { Engine } from './engine.ts'

/** Knows whether somebody has pages read out to them. */
const reading = { service: 'org.a11y.Bus', path: '/org/a11y/bus', face: 'org.freedesktop.DBus.Properties' }
/** For how many milliseconds the engine waits for it at most, and how soon it is seen that it does. */
const longest = 30_000
const soon = 1000

/**
 * Before its first window, the engine asks the desktop whether somebody has pages read out to them, and stands still until
 * it hears: where a program there hangs, for half a minute. So the app asks the same, and the next engine needn't. It is
 * told that somebody has, since pages would stay silent to them otherwise.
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
    const thread = `${engine.pid()}/task/${engine.pid()}`
    for (let waits = false; !waits; ) {
      const work = workOf(thread)
      let answered = false
      root.send('Browser.getVersion').then(
        () => {
          answered = true
        },
        () => {},
      )
      await sleep(soon, undefined, { ref: false })
      if (!isSilent || root.ended()) return
      waits = !answered && workOf(thread) === work
    }
    const hasBus = await bus.call(daemon, 'GetId').then(
      () => true,
      () => false,
    )
    if (isSilent && !root.ended())
      engine.startWith(hasBus ? { ACCESSIBILITY_ENABLED: '1' } : { DBUS_SESSION_BUS_ADDRESS: 'disabled:' })
  })
}
