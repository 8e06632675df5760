import { readFileSync, readlinkSync } from 'node:fs'
import { commandOf } from '../processes.ts'

/** How an engine is started without the launcher that the desktop has before it. */
export interface DirectStart {
  readonly program: string
  /** Those of the launcher, which often has them from a file of the person's. */
  readonly flags: readonly string[]
  readonly env: NodeJS.ProcessEnv
}

/** Whoever has a SOCKS proxy is told to have the engine find no names itself, and then it doesn't find this computer either. */
const isProxy = (flag: string) => /^--([^=]*proxy|host-resolver-rules)/.test(flag)

/**
 * For a running engine to which its launcher gave a proxy: that would count more than the way by which pages reach this
 * computer's server as its owner, and the person would be signed out of their own computer. Also where the launcher stays
 * beside it, since its windows are then another process's than the app looks for.
 */
export function pastLauncher({
  started,
  engine,
  flags,
}: {
  started: number | undefined
  /** The engine's own number, as it says. */
  engine: number | undefined
  /** What the app gave it. */
  flags: readonly string[]
}): DirectStart | undefined {
  const [, ...all] = commandOf(engine ?? 0)
    .split(/\0| (?=--)/)
    .filter(Boolean)
  const added = all.filter((flag) => !flags.includes(flag))
  // In a sandbox that has numbers of its own, this is another program's.
  const isOurs = flags.every((flag) => all.includes(flag))
  if (!isOurs || (engine === started && !added.some(isProxy))) return
  try {
    const [room, ours] = [engine, 'self'].map((process) => readlinkSync(`/proc/${process}/ns/mnt`))
    // What it needs of its sandbox isn't there without its launcher.
    if (room !== ours) return
    const variables = readFileSync(`/proc/${engine}/environ`, 'utf8').split('\0').filter(Boolean)
    return {
      program: readlinkSync(`/proc/${engine}/exe`),
      flags: added.filter((flag) => !isProxy(flag)),
      env: Object.fromEntries(
        variables.map((one) => [one.slice(0, one.indexOf('=')), one.slice(one.indexOf('=') + 1)]),
      ),
    }
  } catch {
    // The system lets nobody see it.
  }
}
