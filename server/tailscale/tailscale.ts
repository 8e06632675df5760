import { mkdirSync, readdirSync, readFileSync, watch } from 'node:fs'
import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { writeProgram } from '../made-up-program.ts'

/** How a made-up Tailscale is on this computer. */
interface TailscaleWorld {
  /** As it says so itself: "Running", "Stopped", "NeedsLogin" … */
  readonly state: string
  /** This computer's on its tailnet. */
  readonly name: string
  readonly addresses: readonly string[]
  /** Its tailnet hands out certificates. */
  readonly certificates: boolean
  /** Ports that the person serves something on themselves. */
  readonly served: readonly number[]
  /** Somebody else is its operator, and may serve. */
  readonly refusesToServe: boolean
  readonly peers: readonly { readonly name: string; readonly online: boolean }[]
}

const fresh: TailscaleWorld = {
  state: 'Stopped',
  name: 'desk.tail1.ts.net',
  addresses: ['100.101.102.103', 'fd7a:115c:a1e0::1'],
  certificates: true,
  served: [],
  refusesToServe: false,
  peers: [],
}

/** What runs in the foreground writes here what it serves, by the number of its process. */
const RUNNING = 'running'

/** A Tailscale that nobody's network knows of, kept in a folder. */
export function openTailscale(folder: string) {
  const file = jsonFile(join(folder, 'tailscale.json'))
  function state(): TailscaleWorld {
    try {
      return { ...fresh, ...(file.read() as Partial<TailscaleWorld>) }
    } catch {
      return fresh
    }
  }

  return {
    state,
    change: (to: Partial<TailscaleWorld>) => file.write({ ...state(), ...to }),
    /** Answers how to stop. */
    onChange(run: () => void) {
      const watching = watch(folder, run).unref()
      return () => watching.close()
    },
    /** The file in which a process says what it serves. */
    fileOf: (pid: number) => join(folder, RUNNING, String(pid)),
    /** What its `serve` was started with and serves now. */
    serving(): string[] {
      return readdirSync(join(folder, RUNNING)).flatMap((pid) => {
        try {
          process.kill(Number(pid), 0)
          return readFileSync(join(folder, RUNNING, pid), 'utf8')
        } catch {
          // It has ended.
          return []
        }
      })
    },
  }
}

/** As `openTailscale`, with a program that speaks for it as its command-line tool would. */
export function installTailscale(folder: string) {
  mkdirSync(join(folder, RUNNING), { recursive: true, mode: 0o700 })
  const tool = writeProgram(join(folder, 'tailscale'), new URL('tool.ts', import.meta.url), folder)
  return { ...openTailscale(folder), tool }
}
