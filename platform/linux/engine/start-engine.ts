import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import { createEmitter } from '../../emitter.ts'
import { endGroup } from '../processes.ts'
import { createWindowCatcher } from './catch-windows.ts'
import { connectEngine } from './connection.ts'
import { noteEngine } from './earlier-engine.ts'
import type { Engine } from './engine.ts'
import { engineFlags } from './engine-flags.ts'
import { findProgram } from './find-program.ts'
import { forbidden } from './forbidden.ts'
import { createHomeWithoutKeys } from './home-without-keys.ts'
import { type DirectStart, pastLauncher } from './past-launcher.ts'
import type { Session } from './session.ts'
import { endWhatStandsStill } from './standing-still.ts'
import { startScript } from './start-script.ts'

interface EngineNeeds {
  /** Where its profiles lie. No other engine may use it. */
  readonly folder: string
  /** The browser to run; found on the path without it. */
  readonly program?: string
  /** The app's own engine switches. */
  readonly switches: ReadonlyMap<string, string>
  /** Lets every program on this computer drive the pages, so it is for tests alone. */
  readonly port?: number
  readonly log: (line: string) => void
}

interface Running {
  readonly child: ChildProcess
  readonly session: Session
  readonly ended: Promise<void>
}

type Exit = Parameters<Parameters<Engine['onDown']>[0]>[0]

/**
 * Found before the desktop's own programs of these names, these do nothing. A frame without an origin has the engine open
 * an e-mail before any guard is heard, and with whatever file of the person's the address names.
 */
const openers = fileURLToPath(new URL('./openers', import.meta.url))
/** Waits before each new start, in milliseconds, while the engine keeps dying within `quick`. */
const pauses = [0, 500, 2000, 5000]
const quick = 30_000
/** How soon it is tried again where it can't even be started, in milliseconds. */
const shortage = 1000
const endLimit = 5000
const longestWords = 4000

/** The browser that draws the pages: started for the first one, kept alive, and ended with the app however that ends. */
export function createEngine({ folder, program = findProgram(), switches, port, log }: EngineNeeds): Engine {
  const events = createEmitter<{ up: Session; down: Exit; off: string }>()
  const windows = createWindowCatcher()
  const home = createHomeWithoutKeys({ folder, log })
  let firstProfile: Parameters<Engine['start']>[0] | undefined
  /** The engine listens to a few at a time, and refuses the others. */
  let asked = Promise.resolve()
  const held: number[] = []
  let running: Running | undefined
  let next = Promise.withResolvers<Session>()
  let version = ''
  let quickEnds = 0
  /** What it last wrote before it ended. */
  let said = ''
  let stopping = false
  /** Saves it a wait in vain. Told that nobody has pages read out, it would stay silent to whoever does so later on. */
  let more: NodeJS.ProcessEnv = { ACCESSIBILITY_ENABLED: '1' }
  let direct: DirectStart | undefined
  next.promise.catch(() => {})

  return {
    async start(profile) {
      if (firstProfile) return next.promise
      const reason = program
        ? forbidden()
        : 'There is no browser engine here: install Chromium ("chromium" on the path).'
      if (reason) {
        events.emit('off', reason)
        throw new Error(reason)
      }
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      if (process.getuid?.() === 0) log('as root, pages have no sandbox: better start the app as an ordinary user')
      firstProfile = profile
      launch(profile).catch((error) => {
        // Whoever asks next may have more luck, such as room on the disk.
        firstProfile = undefined
        next.reject(error)
        next = Promise.withResolvers()
        next.promise.catch(() => {})
      })
      return next.promise
    },
    hold: (descriptor) => void held.push(descriptor),
    async openPage(flags) {
      // None of its windows is to be made that nobody catches.
      await Promise.all([next.promise, windows.parking()])
      asked = asked.then(() => askForPage(flags))
      await asked
    },
    windows,
    root: () => next.promise,
    pid: () => running?.child.pid,
    version: () => version,
    onUp(run) {
      if (running) run(running.session)
      return events.on('up', run)
    },
    onDown: (run) => events.on('down', run),
    onOff: (run) => events.on('off', run),
    startWith(variables) {
      // An engine that stands still with them waits for something else.
      if (stopping || Object.entries(variables).every(([name, value]) => more[name] === value)) return
      more = variables
      log('the engine starts anew: it waits for a program that hangs')
      endGroup(running?.child.pid)
    },
    async stop() {
      stopping = true
      if (!running) return next.reject(new Error('The engine was stopped.'))
      const { child, session, ended } = running
      session.send('Browser.close')
      const limit = setTimeout(() => endGroup(child.pid), endLimit)
      await ended
      clearTimeout(limit)
    },
  }

  function common() {
    return engineFlags({ folder, switches, asRoot: process.getuid?.() === 0 })
  }

  async function launch(profile: () => Promise<readonly string[]>) {
    const flags = await profile()
    const ownHome = await home.environment()
    if (stopping) return
    const startedAt = performance.now()
    // Without a number, none is opened, whatever the person has set for every browser: many launchers put that first.
    const ports = [`--remote-debugging-port=${port ?? ''}`]
    // A process group of its own: Ctrl+C in a terminal is the app's to answer, and what hangs can be ended as a whole.
    const all = [...common(), ...ports, ...flags, '--no-startup-window']
    const { env } = direct ?? process
    const command = [direct?.program ?? (program as string), ...(direct?.flags ?? []), ...all]
    const child = spawn('/bin/sh', ['-c', startScript(), ...command], {
      stdio: ['ignore', 'ignore', quickEnds ? 'pipe' : 'ignore', 'pipe', 'pipe', ...held],
      detached: true,
      env: {
        ...env,
        ...ownHome,
        ...more,
        PATH: [openers, env.PATH].join(delimiter),
        TMPDIR: socketFolder(folder),
        // A crash would leave what the engine had in memory, such as keys of the environment, with the person's own browser.
        // Nobody can write there. Told to keep nothing, the engine would open no microphone.
        BREAKPAD_DUMP_LOCATION: '/proc',
        // Where it draws without a graphics card, it would hand its pictures to the display in memory that every user of this
        // computer can read and write: all that the windows show. It heeds this, whatever the name says.
        QT_X11_NO_MITSHM: '1',
      },
    })
    // No file could be opened for it.
    if (!child.stdio) throw (await once(child, 'error'))[0]
    child.stderr?.setEncoding('utf8').on('data', (text) => {
      said = `${said}${text}`.slice(-longestWords)
    })
    noteEngine(folder, child.pid)
    windows.follow(child.pid ?? 0)
    void windows.parking()
    const connection = connectEngine({ input: child.stdio[3] as Writable, output: child.stdio[4] as Readable, log })
    const session = connection.root
    const ended = new Promise<void>((settle) => {
      const end = (exit: Exit) => {
        // What it still had to say may be unread, and would be taken for news of the next one.
        connection.end()
        // A page that stands still would outlive it.
        endGroup(child.pid)
        settle()
        if (running?.child === child) wentDown(exit, performance.now() - startedAt)
      }
      child.on('error', (error) => {
        log(`the engine did not start: ${error.message}`)
        end({ code: null, signal: null })
      })
      child.on('exit', (code, signal) => end({ code, signal }))
    })
    running = { child, session, ended }
    if (child.pid) endWhatStandsStill({ engine: child.pid, root: session, log })
    events.emit('up', session)
    Promise.all([session.send('Browser.getVersion'), session.send('SystemInfo.getProcessInfo')]).then(
      ([{ product }, { processInfo }]) => {
        const engine = processInfo.find(({ type }) => type === 'browser')?.id
        const found = direct ? undefined : pastLauncher({ started: child.pid, engine, flags: all })
        if (found) {
          direct = found
          log('the engine starts anew, without its launcher')
          return endGroup(child.pid)
        }
        version = product.slice(product.indexOf('/') + 1)
        next.resolve(session)
      },
      () => {},
    )
  }

  function wentDown(exit: Exit, lived: number) {
    running = undefined
    quickEnds = lived < quick ? quickEnds + 1 : 1
    const pause = pauses[quickEnds - 1]
    const how = exit.signal ?? `code ${exit.code}`
    const why = `The browser engine keeps ending (${how}). ${reasonIn(said)}`.trim()
    // Whoever still waits for this start goes on waiting for the next.
    const waiting = next
    next = Promise.withResolvers()
    next.promise.then(waiting.resolve, waiting.reject)
    if (stopping) next.reject(new Error('The engine was stopped.'))
    else if (pause === undefined) next.reject(new Error(why))
    if (stopping) return
    events.emit('down', exit)
    log(`the engine ended (${how})${pause === undefined ? ' too often and stays off' : ''}`)
    if (pause === undefined) return events.emit('off', why)
    setTimeout(startAgain, pause)
  }

  /** Nobody asks for it. Where it can't be, as on a computer that is short of something for now, it is tried until it can. */
  function startAgain() {
    if (stopping || !firstProfile) return
    launch(firstProfile).catch((error) => {
      log(`the engine can't start for now: ${error.message}`)
      setTimeout(startAgain, shortage)
    })
  }

  /** Says what a second start on the same folder would say to the running engine, without the half second it takes. */
  async function askForPage(flags: readonly string[]) {
    try {
      // By where the link leads, since a socket's own path must be short.
      const socket = connect(readlinkSync(join(folder, 'SingletonSocket')))
      socket.end(['START', folder, program, ...common(), ...flags].join('\0'))
      await once(socket.resume(), 'close')
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      log(`the engine opened no page: ${message}`)
      // Its socket went with the folder of the desktop's session, and none would ever open again. The next engine has another.
      if (code === 'ENOENT' && !stopping) endGroup(running?.child.pid)
    }
  }
}

/** Its last error that isn't about its crash reports, or a bus that it can do without. What it goes on to advise can be dangerous. */
function reasonIn(said: string): string {
  const errors = said.split('\n').filter((line) => /^\[[^\]]*:(ERROR|FATAL):/.test(line) && !/crashpad|dbus/.test(line))
  const [, error = ''] = /\] *(.+)/.exec(errors.at(-1) ?? '') ?? []
  return error.split(/(?<=[.!]) +/, 2).join(' ')
}

/**
 * Where the engine has its socket, without which it doesn't start. Whoever reaches that can have it load an app that reads all
 * of the person's files. Some programs that the person keeps in a sandbox see the folder of the desktop's session, and most the
 * common temporary one, in which everybody can use up the room for names: those are for whoever has a long name, or a home on
 * a disk that takes no sockets.
 */
function socketFolder(folder: string): string {
  const own = join(folder, 'Socket')
  try {
    // An engine that is killed leaves its socket behind.
    rmSync(own, { recursive: true, force: true })
    mkdirSync(own, { mode: 0o700 })
  } catch {
    // The engine will say what its folder lacks.
  }
  return [own, process.env.XDG_RUNTIME_DIR, tmpdir()].find((path) => path && takesSockets(path)) ?? folder
}

/** In bytes. The engine ends at once where its socket's whole path has more than 107, and it adds 46. */
const longestFolder = 60

function takesSockets(path: string) {
  if (Buffer.byteLength(path) > longestFolder) return false
  try {
    const folder = mkdtempSync(join(path, 'engine-'))
    const socket = createServer()
      .on('error', () => {})
      .listen(join(folder, 'socket'))
    const { listening } = socket
    socket.close()
    rmSync(folder, { recursive: true })
    return listening
  } catch {
    return false
  }
}
