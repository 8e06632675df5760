import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, realClock } from '../../ground/clock.ts'
import { replaceFile } from '../../ground/json-file.ts'
import { reasonOf } from '../../ground/steps.ts'
import { controlFolder } from './control-folder.ts'
import { eachLine } from './each-line.ts'
import { createOfferedHosts, type RunFile, runFile } from './offered-hosts.ts'

const SYSTEM_CONFIG = '/etc/ssh/ssh_config'
const SAID_MAX = 4_000
/** Whoever ssh has started, such as a shared connection, can hold its output long after it has ended. */
const LAST_WORDS_MS = 1_000

export interface SshRun {
  /** The script's own, or 255 where ssh itself failed. */
  readonly code: number
  readonly stderr: string
}

interface RunOptions {
  readonly sshPort?: number | undefined
  readonly onLine?: (line: string) => void
  readonly signal?: AbortSignal
}

/**
 * The system's ssh, which connects as the person's own configuration, keys and agent say. It can ask nothing, takes a new
 * machine's key at first sight, and refuses one that has changed.
 */
export function createSshClient({
  dir,
  home,
  platform = process.platform,
  execFile = runFile,
  env = process.env,
}: {
  /** For the client's own configuration. */
  dir: string
  home: string
  platform?: NodeJS.Platform
  execFile?: RunFile
  env?: NodeJS.ProcessEnv
}) {
  /** Looked for once, when something is first to be shared. */
  let shared: { readonly folder: string | undefined } | undefined
  let config: string | undefined

  function configFile(): string {
    if (config) return config
    const path = join(dir, 'config')
    const text = sshConfigText(home)
    if (textOf(path) !== text) replaceFile(path, text)
    config = path
    return path
  }

  /** What every connection starts with. Fails when the configuration can't be written. */
  function base({ sshPort, share = false }: { sshPort?: number | undefined; share?: boolean } = {}): string[] {
    if (share) shared ??= { folder: controlFolder({ home, platform }) }
    const sharing =
      share && shared?.folder
        ? ['ControlMaster=auto', `ControlPath=${shared.folder}/%C`, 'ControlPersist=120']
        : ['ControlMaster=no', 'ControlPath=none']
    const options = [
      'BatchMode=yes',
      'StrictHostKeyChecking=accept-new',
      'ConnectTimeout=15',
      'ServerAliveInterval=15',
      'ServerAliveCountMax=3',
      // An older ssh doesn't know all that follow. This replaces the person's own list, which may have any name.
      'IgnoreUnknown=*',
      // The person's own, for their terminal, would keep ours from running, or have ssh go on without the app.
      ...['RemoteCommand=none', 'ForkAfterAuthentication=no', 'StdinNull=no'],
      // `-N` says it for a tunnel, and can't stand beside it.
      ...(share ? ['SessionType=default'] : []),
      // Their forwards may be held by a session of theirs, and are nothing for a script. Ours is there whatever they say.
      `ClearAllForwardings=${share ? 'yes' : 'no'}`,
      ...sharing,
    ]
    return ['-F', configFile(), ...optionsOf(options), ...(sshPort ? ['-p', String(sshPort)] : [])]
  }

  /**
   * Runs a script on a machine. It goes over the input, in a line that means the same to every shell: whatever the person
   * has there can stand in for the `sh` that is asked for.
   */
  async function run(target: string, script: string, { sshPort, onLine, signal }: RunOptions = {}): Promise<SshRun> {
    let ssh: ChildProcess
    try {
      const options = [...base({ sshPort, share: true }), '-T', '--', target, 'sh -s']
      ssh = spawn('ssh', options, { env, windowsHide: true, stdio: 'pipe' })
    } catch (error) {
      return { code: 255, stderr: reasonOf(error) }
    }
    const { stdin, stdout, stderr } = ssh
    let said = ''
    let failure: Error | undefined
    ssh.once('error', (error) => {
      failure = error
    })
    stderr?.setEncoding('utf8').on('data', (text: string) => {
      said = (said + text).slice(-SAID_MAX)
    })
    eachLine(stdout, (line) => onLine?.(line))
    // It can have ended before it took everything.
    stdin?.on('error', () => {})
    stdin?.end(`echo ${Buffer.from(script).toString('base64')} | base64 --decode | sh\n`)
    const stop = () => ssh.kill('SIGTERM')
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop, { once: true })

    const code = await new Promise<number | null>((done) => whenEnded(ssh, realClock, done))
    signal?.removeEventListener('abort', stop)
    return { code: failure ? 255 : (code ?? 255), stderr: failure?.message ?? said }
  }

  return {
    run,
    /** Leads a socket of this computer to a port there, for as long as the process lives. It never shares a connection. */
    forward(
      target: string,
      { socket, remote, sshPort }: { socket: string; remote: number; sshPort?: number | undefined },
    ): ChildProcess {
      const way = `${socket}:127.0.0.1:${remote}`
      // Only our own socket counts, and that is told in words: the person's own forwards may well be taken.
      const own = ['StreamLocalBindMask=0177', 'StreamLocalBindUnlink=yes', 'ExitOnForwardFailure=no']
      const options = [...base({ sshPort }), '-v', '-N', '-T', ...optionsOf(own), '-L', way]
      return spawn('ssh', [...options, '--', target], { env, windowsHide: true, stdio: ['ignore', 'ignore', 'pipe'] })
    },
    hosts: createOfferedHosts({ home, configFile, execFile, env }),
  }
}
export type SshClient = ReturnType<typeof createSshClient>

/** Runs once, when a process has ended and said its last words, or never began. */
export function whenEnded(child: ChildProcess, clock: Clock, run: (code: number | null) => void) {
  let isOver = false
  const end = (code: number | null) => {
    if (!isOver) run(code)
    isOver = true
  }
  child.once('close', end)
  child.once('exit', (code) => clock.after(LAST_WORDS_MS, () => end(code)))
}

/** The first value that ssh reads counts, so the person's own comes first. `-F` would make it skip the system's. */
export function sshConfigText(home: string, systemConfig = SYSTEM_CONFIG): string {
  const files = [join(home, '.ssh/config'), systemConfig].filter((path) => existsSync(path))
  return [
    '# Written by the Zelk app for the servers it sets up. Regenerated; your own ~/.ssh/config wins.',
    ...files.map((path) => `Include ${JSON.stringify(path)}`),
    '',
  ].join('\n')
}

const optionsOf = (options: readonly string[]) => options.flatMap((option) => ['-o', option])

function textOf(path: string) {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined
  }
}
