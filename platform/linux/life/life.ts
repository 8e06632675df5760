import { agreed, createEmitter } from '../../emitter.ts'
import { late } from '../../late.ts'
import type { Facts, Life, LifeEvents } from '../../life.ts'
import type { AppWindow } from '../../windows.ts'
import { createOneStart } from './one-start.ts'
import { followProgram, startAfterEnd } from './restart.ts'

interface LifeNeeds {
  readonly facts: Facts
  readonly folder: Life['folder']
  /** What starts this app again, without its arguments. */
  readonly command: readonly string[]
  readonly args: string[]
  /** The engine's, which reads them at its start. */
  readonly switches: Map<string, string>
  readonly locale: string
  readonly engineVersion: () => string
  readonly claimScheme: Life['claimScheme']
  readonly log: (line: string) => void
}

/** What comes once the rest of the layer has loaded. */
interface Rest {
  readonly windows: () => AppWindow[]
  /** The app starts again: what the person sees is to stay until it has. */
  readonly leaveStanding: () => void
  /** Readies everything that windows need. */
  readonly open: () => Promise<unknown>
  /** Ends what the layer itself has running. */
  readonly end: () => Promise<void>
}

/** One run of the app on this desktop. `events` and `emptied` are for the part of the layer that sees windows go. */
export function createLife(needs: LifeNeeds) {
  const { facts, folder, command, args, switches, log } = needs
  const events = createEmitter<LifeEvents>()
  const oneStart = createOneStart({ folder: folder('data'), screen: process.env.DISPLAY, log })
  const [program = '', ...options] = command
  const programNow = followProgram(program)
  const startAgain = (args: readonly string[]) => startAfterEnd([programNow(), ...options, ...args])
  const commandLine = [program, ...args]
  const rest = late<Rest>()
  let opened: Promise<void> | undefined
  let isOpen = false
  let ending = false
  let restarts = false
  let hearsStarts = false

  // Whoever came too late to be heard wants the app all the same.
  process.once('exit', () => {
    if (!oneStart.giveBack()) return
    for (const commandLine of oneStart.unheard()) startAgain(commandLine.slice(1))
  })

  const life: Life = {
    facts,
    args,
    folder,
    locale: () => (isOpen ? needs.locale : ''),
    engineVersion: needs.engineVersion,
    switches: {
      has: (name) => switches.has(name),
      read: (name) => switches.get(name) ?? '',
      set: (name, value = '') => void switches.set(name, value),
    },
    async lock({ hidden }) {
      if (oneStart.take()) return true
      const comesHere = oneStart.isElsewhere() && (await screenOpens())
      return (comesHere && (await oneStart.takeOver({ ask: !hidden }))) || oneStart.take(commandLine)
    },
    ready() {
      // A turn later: the caller's module is loaded by then, and has set its switches.
      opened ??= new Promise<void>((done) => setImmediate(done))
        .then(() => rest.get()?.open())
        .then(() => {
          isOpen = true
        })
      return opened
    },
    quit,
    exit: (code) => process.exit(code),
    restart(next) {
      restarts = true
      process.once('exit', () => startAgain(next))
    },
    claimScheme: needs.claimScheme,
    on(event, run) {
      if (event === 'second-start' && !hearsStarts) {
        hearsStarts = true
        // After this turn: the listener isn't there yet.
        setImmediate(() => oneStart.onOther((other) => events.emit('second-start', other), quit))
      }
      return events.on(event, run)
    },
  }

  return {
    life,
    events,
    complete: rest.set,
    screenGone: oneStart.screenGone,
    /** The last window has closed. While the app quits, that is no news. */
    emptied() {
      if (ending) return
      if (events.has('no-windows')) events.emit('no-windows', undefined)
      else quit()
    },
  }

  function quit() {
    const isFree = agreed((hold) => events.emit('quit', { hold }))
    if (!isFree || ending) return
    ending = true
    finish().catch((error) => {
      log(`the end went wrong: ${error.stack ?? error}`)
      process.exit(1)
    })
  }

  async function finish() {
    if (restarts) rest.get()?.leaveStanding()
    for (const window of rest.get()?.windows() ?? []) {
      if (!window.alive()) continue
      window.close()
      if (!window.alive()) continue
      ending = false // A window refused, so the app stays.
      return
    }
    events.emit('last-stage', undefined)
    await rest.get()?.end()
    process.exit(process.exitCode ?? 0)
  }
}

/** A shell that outlived its session still names that one's screen. */
async function screenOpens(): Promise<boolean> {
  const { openDisplay } = await import('../display/display.ts')
  return openDisplay({ log() {} }).then(
    (display) => {
      display.close()
      return true
    },
    () => false,
  )
}
