import { readFileSync } from 'node:fs'
import { DEFAULT_FOLDER, DEFAULT_REMOTE_PORT, isFolder, isPort, isVersion } from './allowed.ts'
import { type Keeper, type ServiceLayout, serviceFile, serviceNames } from './service-files.ts'

/** What the server runs on there, and the SHA-256 of each archive. Without that, none is installed. */
export const NODE_PIN = {
  version: '24.22.0',
  sha256: {
    'darwin-arm64': '6a9724d9b50a5f22b4816cded441b5a8d9ddae546191a5e5b7efa5a5e2ee26d5',
    'darwin-x64': '495e3f273c645f3c4677d438304cdfc701729ea5dec5728f5c8e76a2dece4b91',
    'linux-arm64': 'b7e7991d5407815adfa74a2a9cd4db683552c8ce32ff4a295c22e972849c3f5d',
    'linux-x64': '28ea0a438de9a13bd7891fd758eee6c7819ee8af5442dfd8d45bd65e56d4228c',
  },
} as const
export type Platform = keyof typeof NODE_PIN.sha256

/** Until this project publishes the server's package, only a registry of the person's own may be asked for it. */
const IS_PUBLISHED = false

const LOCK_WAIT_S = 30
const START_WAIT_S = 120

/** Any text, as one word of a shell. */
const shellQuote = (value: unknown) => `'${String(value).replaceAll("'", "'\\''")}'`

export function preflightScript({ folder = DEFAULT_FOLDER, port = DEFAULT_REMOTE_PORT, version = '' } = {}): string {
  check({ port: isPort(port), version: !version || isVersion(version) })
  return script(folder, { port, version }, ['versions', 'preflight'])
}

export function installScript({
  version,
  platform,
  folder = DEFAULT_FOLDER,
  port = DEFAULT_REMOTE_PORT,
  floor = '',
  lockWaitSeconds,
}: {
  version: string
  platform: Platform
  folder?: string
  port?: number
  /** The version there now. None older is installed over it. */
  floor?: string | undefined
  lockWaitSeconds?: number
}): string {
  check({
    version: isVersion(version),
    floor: !floor || isVersion(floor),
    platform: Object.hasOwn(NODE_PIN.sha256, platform),
    port: isPort(port),
  })
  const values = {
    ...{ version, floor, platform, port, node_version: NODE_PIN.version, node_sha: NODE_PIN.sha256[platform] },
    ...{ is_published: yesOrNo(IS_PUBLISHED), lock_tries: lockTries(lockWaitSeconds) },
  }
  return script(folder, values, ['versions', 'lock', 'made', 'install'])
}

export function startScript(
  keep: Keeper,
  layout: ServiceLayout,
  { folder, port, waitSeconds = START_WAIT_S }: { folder: string; port: number; waitSeconds?: number },
): string {
  check({ port: isPort(port), keep: keep === 'systemd' || keep === 'launchd' })
  const values = {
    ...{ port, keep, service: serviceNames(folder)[keep], service_file: serviceFile[keep](layout), log: layout.log },
    ...{ node_version: NODE_PIN.version, tries: triesIn(waitSeconds / 2), tries_before: triesIn(waitSeconds / 4) },
  }
  return script(folder, values, ['versions', 'start'])
}

export function uninstallScript({
  folder = DEFAULT_FOLDER,
  removeData = false,
  lockWaitSeconds,
}: {
  folder?: string
  removeData?: boolean
  lockWaitSeconds?: number
} = {}): string {
  const { systemd: unit, launchd: agent } = serviceNames(folder)
  const values = { unit, agent, with_data: yesOrNo(removeData), lock_tries: lockTries(lockWaitSeconds) }
  return script(folder, values, ['lock', 'made', 'uninstall'])
}

/**
 * A shell reads the whole of a group before it runs any of it: what a line that drops has cut off never runs. And no
 * program in it reads the rest as its own input.
 */
function script(folder: string, values: Readonly<Record<string, string | number>>, parts: readonly string[]): string {
  check({ 'install folder': isFolder(folder) })
  return [
    '{',
    `root="$HOME"/${shellQuote(folder)}`,
    ...Object.entries(values).map(([name, value]) => `${name}=${shellQuote(value)}`),
    ...['frame', ...parts].map((part) => readFileSync(new URL(`scripts/${part}.sh`, import.meta.url), 'utf8')),
    'exit 0',
    '} </dev/null\n',
  ].join('\n')
}

/** Fails with the name of the first value that may not stand in a script. */
function check(values: Readonly<Record<string, boolean>>) {
  for (const [name, isAllowed] of Object.entries(values)) if (!isAllowed) throw new Error(name)
}

const yesOrNo = (is: boolean) => (is ? 'yes' : 'no')
/** The scripts try every two seconds. */
const lockTries = (seconds = LOCK_WAIT_S) => Math.max(1, Math.ceil(seconds / 2) || 1)
const triesIn = (times: number) => Math.max(1, Math.round(times))
