import { spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { isAlive } from '../../ground/is-alive.ts'
import { isOriginTarget, type OriginTarget } from '../companion/private-origin.ts'
import { ENDS_WITH_US } from '../ends-with-us.ts'
import { openGateway } from './gateway.ts'

/** The connector may finish what it is saying. */
const GRACE_MS = 250
const KEPT = process.platform === 'win32' ? ['path', 'systemroot', 'windir', 'temp', 'tmp'] : ['path']

/** What the programs that serve the address get of an environment: nothing in there is theirs to know. */
export const minimalEnvironment = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => KEPT.includes(name.toLowerCase())))

export interface Guarded {
  /** The program that serves the address. */
  readonly connector: string
  readonly tokenFile: string
  readonly target: OriginTarget
  readonly port: number
}

/** In the order in which they are read again. None of them is a secret: everybody sees them in the list of processes. */
export const asArguments = ({ connector, tokenFile, target, port }: Guarded): string[] => [
  ...[connector, tokenFile, target.socketPath, String(target.pid), String(port)],
]

export function guardianArguments(given: readonly string[]): Guarded {
  const [connector = '', tokenFile = '', socketPath = '', pid, port] = given
  if (given.length !== 5) throw new Error('The managed companion guardian arguments are invalid')
  const guarded = { connector, tokenFile, target: { pid: Number(pid), socketPath }, port: Number(port) }
  if (!isAbsolute(connector) || !isAbsolute(tokenFile)) throw new Error('The managed connector paths are invalid')
  if (!isOriginTarget(guarded.target)) throw new Error('The managed companion guardian target is invalid')
  const isPort = Number.isInteger(guarded.port) && guarded.port >= 1 && guarded.port <= 65_535
  if (!isPort) throw new Error('The managed companion origin port is invalid')
  return guarded
}

/**
 * Serves the secure address until its connector ends, or whoever started this is gone. The port is ours from before the
 * connector begins until after it has ended: no other program ever gets what comes by the address. Answers the code to
 * end with.
 */
export async function runGuardian({
  connector: program,
  tokenFile,
  target,
  port,
  owner = process.stdin,
}: Guarded & {
  /** Open for as long as its other end lives. */
  readonly owner?: Readable
}): Promise<number> {
  const gateway = await openGateway({ target, port, isAlive: () => isAlive(target.pid) })
  const options = ['--no-autoupdate', '--loglevel', 'info', '--output', 'json']
  const [command = '', ...words] = [...ENDS_WITH_US, program, 'tunnel', ...options, 'run', '--token-file', tokenFile]
  const connector = spawn(command, words, {
    stdio: 'ignore',
    env: minimalEnvironment(process.env),
    windowsHide: true,
  })
  const ended = new Promise<number>((settle) => {
    connector.once('exit', (code) => settle(code ?? 1))
    // Of one that runs, an error says nothing about its end.
    connector.on('error', () => connector.pid === undefined && settle(1))
  })

  const code = await Promise.race([ended, ownerGone(owner)])
  gateway.refuse()
  if (code === undefined) {
    connector.kill('SIGTERM')
    await Promise.race([ended, sleep(GRACE_MS)])
    connector.kill('SIGKILL')
    await ended
  }
  await gateway.close()
  return code ?? 0
}

async function ownerGone(owner: Readable): Promise<undefined> {
  // Only what is read comes to its end.
  owner.resume()
  await new Promise<unknown>((gone) => {
    for (const event of ['end', 'close', 'error']) owner.once(event, gone)
  })
}
