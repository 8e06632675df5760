import { createEmitter } from '../../emitter.ts'
import type { Life, LifeEvents } from '../../life.ts'
import type { AppWindow } from '../../windows.ts'
import { createOneStart } from './one-start.ts'
import { startAfterEnd } from './restart.ts'

interface LifeNeeds {
  readonly facts: Life['facts']
  readonly folder: Life['folder']
  /** What starts this app again, without its arguments. */
  readonly command: readonly string[]
  readonly args: string[]
  readonly locale: string
  readonly engineVersion: () => string
  readonly claimScheme: Life['claimScheme']
  readonly windows: () => AppWindow[]
  /** Readies everything that windows need. */
  readonly open: (switches: ReadonlyMap<string, string>) => Promise<void>
  /** Ends what the layer itself has running. */
  readonly end: () => Promise<void>
  readonly log: (line: string) => void
}

/** One run of the app on this desktop. `events` is for the parts of the layer that see windows come and go. */
export function createLife(needs: LifeNeeds): Life & { readonly events: ReturnType<typeof createEmitter<LifeEvents>> } {
  const { facts, folder, command, args, log } = needs
  const events = createEmitter<LifeEvents>()
  const switches = new Map<string, string>()
  const oneStart = createOneStart({ folder: folder('data'), log })
  const commandLine = [...command.slice(0, 1), ...args]
  let opened: Promise<void> | undefined
  let isOpen = false
  let ending = false
  let hearsStarts = false

  return {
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
    lock: () => oneStart.take(commandLine),
    unlock: () => oneStart.giveBack(),
    ready() {
      // A turn later: the caller's module is loaded by then, and has set its switches.
      opened ??= new Promise<void>((done) => setImmediate(done))
        .then(() => needs.open(switches))
        .then(() => {
          isOpen = true
        })
      return opened
    },
    quit,
    exit: (code) => process.exit(code),
    restart: (next) => process.once('exit', () => startAfterEnd([...command, ...next])),
    claimScheme: needs.claimScheme,
    on(event, run) {
      if (event === 'second-start' && !hearsStarts) {
        hearsStarts = true
        // After this turn: the listener isn't there yet.
        setImmediate(() => oneStart.onOther((other) => events.emit('second-start', other)))
      }
      return events.on(event, run)
    },
    events,
  }

  function quit() {
    let held = false
    events.emit('quit', {
      hold() {
        held = true
      },
    })
    if (held || ending) return
    ending = true
    finish().catch((error) => {
      log(`the end went wrong: ${error.stack ?? error}`)
      process.exit(1)
    })
  }

  async function finish() {
    for (const window of needs.windows()) {
      if (!window.alive()) continue
      window.close()
      if (!window.alive()) continue
      ending = false // A window refused, so the app stays.
      return
    }
    events.emit('last-stage', undefined)
    await needs.end()
    process.exit(0)
  }
}
