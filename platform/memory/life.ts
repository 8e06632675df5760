import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { agreed, createEmitter } from '../emitter.ts'
import type { Life, LifeEvents } from '../life.ts'
import type { AppWindow } from '../windows.ts'
import { nextTurn } from './turns.ts'

export interface LifeOptions {
  /** Whose manners the desktop has. */
  readonly system?: 'linux' | 'macos' | 'windows'
  /** Where the app's folders lie; a temporary one of its own otherwise. */
  readonly folder?: string
  readonly args?: readonly string[]
  readonly packaged?: boolean
  readonly version?: string
  readonly locale?: string
  /** Another start of the app has the lock. */
  readonly running?: boolean
  /** The process ends. `again` is there when the app asked to be started anew, with these arguments. */
  readonly ended?: (again?: readonly string[]) => void
}

const program = '/opt/app/app'

export function createLife(options: LifeOptions, windows: () => AppWindow[]) {
  const { system = 'linux', args = [], packaged = true, version = '1.0.0', locale = 'en-GB', running = false } = options
  const events = createEmitter<LifeEvents>()
  const switches = new Map<string, string>()
  const seen = {
    /** The exit codes of each end that the process would have had. */
    exits: [] as number[],
    /** The arguments of each start that was asked for after the end. */
    restarts: [] as (readonly string[])[],
    /** What the app made itself the opener of. */
    schemes: [] as string[],
    engineSwitches: switches,
  }
  let root = options.folder
  let ready: Promise<void> | undefined
  let isReady = false
  let locked = false
  let ending = false

  const life: Life = {
    facts: { packaged, name: 'app', version },
    args: [...args],
    folder(name) {
      root ??= temporaryFolder()
      const path = join(root, name)
      mkdirSync(path, { recursive: true })
      return path
    },
    locale: () => (isReady ? locale : ''),
    engineVersion: () => (isReady ? '150.0.0.0' : ''),
    switches: {
      has: (name) => switches.has(name),
      read: (name) => switches.get(name) ?? '',
      set(name, value = '') {
        if (!isReady) switches.set(name, value)
      },
    },
    async lock() {
      locked = !running
      return locked
    },
    ready() {
      ready ??= nextTurn().then(() => {
        isReady = true
      })
      return ready
    },
    quit() {
      const isFree = agreed((hold) => events.emit('quit', { hold }))
      if (!isFree || ending) return
      ending = true
      const refused = windows().some((window) => {
        if (window.alive()) window.close()
        return window.alive()
      })
      ending = false
      if (refused) return
      events.emit('last-stage', undefined)
      end(0)
    },
    exit: end,
    restart: (next) => void seen.restarts.push(next),
    claimScheme(name) {
      seen.schemes.push(name)
      return true
    },
    on: events.on,
  }

  function end(code: number) {
    seen.exits.push(code)
    options.ended?.(seen.restarts.at(-1))
  }

  return {
    life,
    seen,
    events,
    /** The last window has closed. While the app quits, that is no news. */
    emptied() {
      if (ending) return
      if (events.has('no-windows')) events.emit('no-windows', undefined)
      else life.quit()
    },
    system: {
      /** The app is started once more, and refused. */
      secondStart(...others: string[]) {
        events.emit('second-start', [program, ...others])
      },
      /** Somebody follows a link that the app opens: an event on macOS, a second start elsewhere. */
      openLink(url: string) {
        if (system === 'macos') events.emit('link', { url, take() {} })
        else events.emit('second-start', [program, url])
      },
    },
  }
}

const temporary = new Set<string>()
process.once('exit', () => {
  for (const folder of temporary) rmSync(folder, { recursive: true, force: true })
})

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'memory-shell-'))
  temporary.add(folder)
  return folder
}
