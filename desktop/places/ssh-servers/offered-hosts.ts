import { execFile as startFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { offeredHost, parseSshG, type SshDestination, sshConfigHosts, sshConfigIncludes } from './ssh-config.ts'

const MOST_HOSTS = 40
const MOST_LEVELS = 3
const ANSWER_MS = 4_000

/** Runs a program to its end. Fails when it fails or takes too long. */
export type RunFile = (
  program: string,
  args: readonly string[],
  options: { readonly env: NodeJS.ProcessEnv; readonly timeout: number; readonly windowsHide: boolean },
) => Promise<{ readonly stdout: string }>
export const runFile: RunFile = promisify(startFile)

/** A machine that the person's own configuration names. */
interface OfferedHost extends SshDestination {
  readonly name: string
}

/** Looks which machines the person reaches by a name, in the order of their configuration. */
export function createOfferedHosts({
  home,
  configFile,
  execFile,
  env,
}: {
  home: string
  /** Fails when it can't be written. */
  configFile: () => string
  execFile: RunFile
  env: NodeJS.ProcessEnv
}) {
  const sshDir = join(home, '.ssh')

  async function namesIn(path: string, seen: Set<string>, depth = 0): Promise<string[]> {
    if (depth > MOST_LEVELS || seen.has(path)) return []
    seen.add(path)
    const text = await readFile(path, 'utf8').catch(() => '')
    const names = sshConfigHosts(text)
    for (const pattern of sshConfigIncludes(text, sshDir))
      for (const file of await filesAt(pattern.replace(/^~(?=\/)/, home)))
        names.push(...(await namesIn(file, seen, depth + 1)))
    return names
  }

  async function destinationOf(name: string): Promise<OfferedHost> {
    const args = ['-F', configFile(), '-G', '--', name]
    const told = await execFile('ssh', args, { env, timeout: ANSWER_MS, windowsHide: true }).catch(() => undefined)
    return { name, ...parseSshG(told?.stdout ?? '') }
  }

  return async (): Promise<OfferedHost[]> => {
    configFile()
    const names = new Set(await namesIn(join(sshDir, 'config'), new Set()))
    const hosts = await Promise.all([...names].slice(0, MOST_HOSTS).map(destinationOf))
    return hosts.filter(offeredHost)
  }
}

/** Only the last part of a path may be a pattern. */
async function filesAt(path: string): Promise<string[]> {
  if (!path.includes('*')) return [path]
  const [folder, pattern] = [dirname(path), basename(path)]
  const signs = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.')
  const fits = new RegExp(`^${signs}$`, 's')
  const entries = await readdir(folder).catch(() => [])
  return entries
    .filter((name) => fits.test(name))
    .sort()
    .map((name) => join(folder, name))
}
