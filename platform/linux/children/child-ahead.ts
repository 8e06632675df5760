import { type ChildProcess, spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { KeepPort, KeptPort } from '../../children.ts'
import { keepPort } from './kept-port.ts'

export interface Program {
  readonly entry: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

interface Start {
  /** For the system's list of processes. */
  readonly name: string
  readonly env: NodeJS.ProcessEnv
  readonly port?: KeptPort | undefined
  /** A module of its program's that it loads at once. */
  readonly first?: string | undefined
}

const waiting = fileURLToPath(new URL('./waiting-child.js', import.meta.url))

/** Variables that the runtime itself reads as it starts. Later it is too late for them. */
const readAtStart = /^(NODE|UV|LD|LC|ICU|SSL|OPENSSL)_|^(LANG|LANGUAGE|TZ)$|_proxy$/i

/**
 * What a program's process starts with. All else, the person's saved keys too, comes by message: what a process had at its
 * very start, every program of the person's can read from the system for as long as it runs.
 */
export const startEnvironment = (env: Program['env']) =>
  Object.fromEntries(Object.entries(env).filter(([name]) => readAtStart.test(name)))

export type ChildAhead = ReturnType<typeof createChildAhead>

/** One child that is started before it is known what it will run, since its runtime takes half of a program's start. */
export function createChildAhead() {
  let ahead: (Start & { readonly child: ChildProcess }) | undefined

  return {
    /** It has the first of these ports that is to be had, and meanwhile loads what its program will need. */
    begin(
      name: string,
      { ports = [], first, env }: { ports?: readonly number[]; first?: string; env?: NodeJS.ProcessEnv } = {},
    ) {
      let port: KeptPort | undefined
      for (const wanted of ports) port ??= keepPort(wanted)
      const start = { name, env: { ...process.env, ...env }, port, first }
      const child = spawnChild(start)
      child.on('error', () => {}) // Then the program is started by itself.
      ahead = { ...start, child }
      return child.pid
    },
    /** Gives it this program, if it can run that as well as one of its own. */
    take({ name, port }: Start, program: Program): ChildProcess | undefined {
      const taken = ahead
      ahead = undefined
      if (!taken) return
      const { child, env } = taken
      const names = Object.keys({ ...env, ...program.env }).filter((each) => readAtStart.test(each))
      const fits = taken.name === name && taken.port === port && names.every((each) => env[each] === program.env[each])
      if (fits && child.connected && child.exitCode === null && child.signalCode === null) {
        child.send(program, () => {})
        return child
      }
      child.kill()
      if (taken.port !== port) taken.port?.release()
    },
    /** Nobody will take it. */
    drop() {
      ahead?.child.kill()
      ahead?.port?.release()
      ahead = undefined
    },
    /** The port that it has counts as free. */
    keepPort: ((wanted) => (ahead?.port?.number === wanted ? ahead.port : keepPort(wanted))) satisfies KeepPort,
  }
}

/**
 * Each child begins as `waiting-child.js`, which then runs the program that it is sent. No signal opens it to debuggers, for
 * the reason that `boot.js` gives.
 */
export function spawnChild({ name, env, port, first = '' }: Start): ChildProcess {
  // The first free number after the four that every child has.
  const [socket, more] = port ? ['4', [port.descriptor]] : ['', []]
  return spawn(process.execPath, ['--disable-sigusr1', waiting, socket, first], {
    argv0: name,
    // Ctrl+C in a terminal is the app's to answer.
    detached: true,
    // These are the person's, for programs of their own. Ours has them once it runs, and hands them on.
    env: { ...env, NODE_OPTIONS: undefined },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc', ...more],
    serialization: 'advanced',
  })
}
