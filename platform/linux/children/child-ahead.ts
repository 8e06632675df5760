import { type ChildProcess, spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export interface Program {
  readonly entry: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

const waiting = fileURLToPath(new URL('./waiting-child.js', import.meta.url))

/** Variables that the runtime itself reads as it starts. Later it is too late for them. */
const readAtStart = /^(NODE|UV|LD|LC|ICU|SSL|OPENSSL)_|^(LANG|LANGUAGE|TZ)$|_proxy$/i

export type ChildAhead = ReturnType<typeof createChildAhead>

/** One child that is started before it is known what it will run, since its runtime takes half of a program's start. */
export function createChildAhead() {
  let ahead: { readonly name: string; readonly child: ChildProcess; readonly env: NodeJS.ProcessEnv } | undefined

  return {
    begin(name: string) {
      const env = { ...process.env }
      const child = spawnChild(waiting, [], { name, env })
      child.on('error', () => {}) // Then the program is started by itself.
      ahead = { name, child, env }
      return child.pid
    },
    /** Gives it this program, if it can run that as well as one of its own. */
    take(name: string, program: Program): ChildProcess | undefined {
      const taken = ahead
      ahead = undefined
      if (!taken) return
      const { child, env } = taken
      const names = Object.keys({ ...env, ...program.env }).filter((each) => readAtStart.test(each))
      const fits = taken.name === name && names.every((each) => env[each] === program.env[each])
      if (fits && child.connected && child.exitCode === null && child.signalCode === null) {
        child.send(program, () => {})
        return child
      }
      child.kill()
    },
  }
}

export function spawnChild(
  entry: string,
  args: readonly string[],
  { name, env }: { name: string; env: NodeJS.ProcessEnv },
) {
  return spawn(process.execPath, [entry, ...args], {
    argv0: name,
    // Ctrl+C in a terminal is the app's to answer.
    detached: true,
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    serialization: 'advanced',
  })
}
