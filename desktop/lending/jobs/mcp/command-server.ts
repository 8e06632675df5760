import { spawn } from 'node:child_process'
import type { Clock } from '../../../ground/clock.ts'
import { unlessStopped } from '../heed-stop.ts'
import { speakWith } from '../programs/json-lines.ts'
import { only } from '../terminal/command-environment.ts'
import { killTree } from '../terminal/kill-tree.ts'
import type { ProcessGroups } from '../terminal/process-groups.ts'
import { commandPath } from '../terminal/shell-path.ts'
import type { CommandServer } from './mcp-server.ts'
import { ANSWER_LIMIT, type Speaks } from './mcp-servers.ts'
import { windowsLaunch } from './windows-launch.ts'

/** Places and settings of the system, and never a key. */
const INHERITED = [
  ...['HOME', 'USERPROFILE', 'USER', 'LOGNAME', 'SHELL', 'LANG', 'TMPDIR', 'TEMP', 'TMP', 'PATHEXT', 'SystemRoot'],
  ...['SystemDrive', 'windir', 'ComSpec', 'APPDATA', 'LOCALAPPDATA', 'ProgramData'],
]
const NOT_HERE = Object.assign(new Error('no such program'), { code: 'ENOENT' })

interface Surroundings {
  readonly home: string
  readonly groups: Pick<ProcessGroups, 'began' | 'ended'>
  shellPath(): Promise<string | undefined>
  readonly clock: Clock
}

/** Starts an MCP server here, in the person's folder, with the programs that their terminal has. */
export async function startCommandServer(
  { name, command, args, env: own }: CommandServer,
  { home, groups, shellPath, clock }: Surroundings,
  signal: AbortSignal,
): Promise<Speaks> {
  const path = await unlessStopped(signal, commandPath({ probe: shellPath }))
  const env = { ...only(INHERITED), ...(path && { PATH: path }), ...own }
  const program = speakWith(
    () => {
      const launch = process.platform === 'win32' ? windowsLaunch(command, args, env) : { file: command, args }
      if (!launch) throw NOT_HERE
      const child = spawn(launch.file, launch.args, {
        cwd: home,
        env,
        // What "npx" starts is two processes further down, and ends only with all of them.
        detached: process.platform !== 'win32',
        stdio: ['pipe', 'pipe', 'ignore'],
        windowsHide: true,
        windowsVerbatimArguments: 'verbatim' in launch && launch.verbatim,
      })
      if (child.pid) groups.began(child.pid)
      return child
    },
    {
      limitBytes: ANSWER_LIMIT,
      tooMuch: `${name} answered with more than ${ANSWER_LIMIT} bytes`,
      late: `${name} did not answer in time`,
      ended: `${name} stopped`,
      notStarted: (error) =>
        Object(error).code === 'ENOENT'
          ? `${name} could not start: ${command.split(/[/\\]/).at(-1)} is not on this computer`
          : `${name} could not start`,
      refused: `${name} refused the request`,
      end: (child) => killTree(child),
    },
    clock,
  )
  void program.exited.then(groups.ended)
  return { ...program, end: () => program.end(`${name} stopped`) }
}
