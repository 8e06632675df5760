import * as v from 'valibot'
import type { Power } from '../../../platform/power.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { OwnHold } from './awake-hold.ts'

const LOOK_MS = 60_000

interface Saved {
  readonly v: 1
  readonly on: boolean
  /** The app starts at login only because of this switch, which takes that back. */
  readonly addedLogin: boolean
  /** What the login item has to be given back then. */
  readonly declined?: boolean | undefined
}
const OFF: Saved = { v: 1, on: false, addedLogin: false }

const turnedOn = cleaner(
  v.object({ v: v.literal(1), on: v.literal(true), addedLogin: v.unknown(), declined: lenient(v.boolean()) }),
)

/** How a new version comes with nobody at the computer. */
export type Unattended = 'by-itself' | 'restart' | 'package' | 'none'

/** What starts the app at login: the person, lending and this switch share it. */
interface LoginItem {
  available(): boolean
  starts(): boolean
  hold(on: boolean): void
  follow(lending: boolean): void
  homeAdd(): boolean | null
  homeRelease(was: { declined: boolean | null; lending: boolean }): void
  whenChosen(run: () => void): void
}

/**
 * Makes a spare computer the bots' home all day: it starts the app at login and stays awake on mains power. Whoever else
 * gives up in time, or ends with the last window, asks `on`.
 */
export function createAlwaysOnHome({
  file,
  loginItem,
  power,
  hold,
  isLending,
  updates,
  platform = process.platform,
  clock = realClock,
  log,
}: {
  file: JsonFile
  loginItem: LoginItem
  power: Pick<Power, 'onBattery' | 'supplyKnown' | 'on'>
  hold: OwnHold
  /** Whether anything of this computer is lent now. */
  isLending: () => boolean
  updates: () => Unattended
  platform?: NodeJS.Platform
  clock?: Clock
  log: Log
}) {
  let saved = read()
  let isUnsaved = false
  let ends: readonly (() => void)[] = []
  let callOff = () => {}
  let isOver = false

  // Lending would take away at its end what this still needs.
  loginItem.hold(saved.on)
  // From then on it is the person's.
  loginItem.whenChosen(() => {
    if (saved.addedLogin) save({ v: 1, on: true, addedLogin: false })
  })

  const home = {
    on: () => saved.on,
    state: () => ({
      available: loginItem.available(),
      on: saved.on,
      platform,
      openAtLogin: loginItem.starts(),
      awake: saved.on ? (power.onBattery() ? 'battery' : 'holding') : 'off',
      updates: updates(),
    }),
    async set(on: boolean) {
      await power.supplyKnown()
      if (on && !saved.on) turnOn()
      if (!on && saved.on) turnOff()
      look()
      return home.state()
    },
    async start() {
      await power.supplyKnown()
      if (isOver || ends.length) return
      ends = [power.on('mains', look), power.on('battery', look), () => callOff()]
      lookOn()
    },
    stop() {
      isOver = true
      for (const end of ends) end()
      ends = []
      hold.follow(false, 'always-on home: released the awake hold (the app ends)')
    },
  }
  return home

  function turnOn() {
    loginItem.hold(true)
    let declined: boolean | null = null
    const addedLogin =
      !loginItem.starts() &&
      tried('add', () => {
        declined = loginItem.homeAdd()
      })
    save({ v: 1, on: true, addedLogin, ...(declined !== null && { declined }) })
  }

  function turnOff() {
    const { addedLogin, declined = null } = saved
    const lending = isLending()
    if (addedLogin) tried('release', () => loginItem.homeRelease({ declined, lending }))
    loginItem.hold(false)
    // It may have ended meanwhile, and left its entry to this.
    tried('follow', () => loginItem.follow(lending))
    save(OFF)
  }

  /** The choice counts, whatever the system says to this. */
  function tried(what: string, run: () => void): boolean {
    try {
      run()
      return true
    } catch (error) {
      log(`always-on home: login item (${what}): ${reasonOf(error)}`)
      return false
    }
  }

  function lookOn() {
    callOff = clock.after(LOOK_MS, lookOn)
    look()
  }

  function look() {
    if (isUnsaved) save(saved)
    const isWanted = saved.on && !power.onBattery()
    const released = `released the awake hold (${saved.on ? 'on battery' : 'off'})`
    hold.follow(isWanted, `always-on home: ${isWanted ? 'requested an awake hold while on power' : released}`)
  }

  function save(next: Saved) {
    saved = next
    try {
      file.write(next)
      isUnsaved = false
    } catch {
      // It counts all the same, and each look tries again: what is off would be on at the next launch.
      isUnsaved = true
    }
  }

  function read(): Saved {
    try {
      const given = turnedOn(file.read())
      if (!given) return OFF
      const { declined } = given
      if (given.addedLogin !== true) return { v: 1, on: true, addedLogin: false }
      return { v: 1, on: true, addedLogin: true, ...(declined !== undefined && { declined }) }
    } catch {
      return OFF
    }
  }
}
