import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'

const ANSWER_MS = 5_000
const MOST_OUTPUT = 16 * 1024 ** 2

/** Where Tailscale's command-line tool can be. The macOS app's own program isn't among them: running that opens the app. */
const TAILSCALE_CLI_PATHS: readonly string[] = Object.freeze([
  '/opt/homebrew/bin/tailscale',
  '/usr/local/bin/tailscale',
  '/usr/bin/tailscale',
  '/run/current-system/sw/bin/tailscale',
  'C:\\Program Files\\Tailscale\\tailscale.exe',
  'C:\\Program Files (x86)\\Tailscale\\tailscale.exe',
  'tailscale',
])

/** A made-up one alone, where there is one: no test and no trial may touch the person's own tailnet. */
export const tailscaleTools = (env: NodeJS.ProcessEnv = process.env): readonly string[] =>
  env.KIV_TAILSCALE_PATH ? [env.KIV_TAILSCALE_PATH] : TAILSCALE_CLI_PATHS

/** The command-line tool, the macOS app without it, or neither. Runs nothing. */
export function tailscaleInstall({
  exists = existsSync,
  env = process.env,
  home = homedir(),
  platform = process.platform,
}: {
  exists?: (path: string) => boolean
  env?: NodeJS.ProcessEnv
  home?: string
  platform?: NodeJS.Platform
} = {}): 'cli' | 'app-only' | 'none' {
  const system = platform === 'win32' ? win32 : posix
  const onPath = (env.PATH ?? '')
    .split(system.delimiter)
    .filter(Boolean)
    .map((folder) => system.join(folder, platform === 'win32' ? 'tailscale.exe' : 'tailscale'))
  const tools = tailscaleTools(env).flatMap((path) => (path === 'tailscale' ? onPath : path))
  if (tools.some(exists)) return 'cli'
  const apps = ['/Applications/Tailscale.app', join(home, 'Applications/Tailscale.app')]
  return apps.some(exists) ? 'app-only' : 'none'
}

/** An app that was opened from the desktop may know few folders. The macOS app's tool is told to be one. */
export function tailscaleEnvironment(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const folders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin']
  const PATH = [env.PATH, ...folders].filter(Boolean).join(process.platform === 'win32' ? ';' : ':')
  return { ...env, PATH, TAILSCALE_BE_CLI: '1' }
}

/** What a run of the tool said, whether or not it did what it was told to. */
export interface ToolRun {
  /** There is no such tool. */
  readonly missing: boolean
  readonly stdout: string
  readonly stderr: string
}
export type RunTool = (tool: string, args: readonly string[]) => Promise<ToolRun>

export const runTailscale: RunTool = (tool, args) =>
  new Promise((done) => {
    const limits = { timeout: ANSWER_MS, killSignal: 'SIGKILL', maxBuffer: MOST_OUTPUT, windowsHide: true } as const
    execFile(tool, args, { ...limits, env: tailscaleEnvironment() }, (error, stdout, stderr) =>
      done({ missing: error?.code === 'ENOENT', stdout, stderr }),
    )
  })
