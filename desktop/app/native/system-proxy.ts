import { type CommandOutput, commandOutput } from './command-output.ts'

/** Variables for the server's process; none when it is to connect directly. */
export type ProxyEnvironment = Readonly<Record<string, string>>

const NAMED = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy']
/** The server's runtime exempts no loopback address by itself, and knows IPv6 hosts by their brackets. */
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]']

/** The newest answer to which proxy the system uses, at hand without a wait. */
export function createSystemProxy(lookUp: () => Promise<ProxyEnvironment> = systemProxyEnvironment) {
  let latest: ProxyEnvironment = {}
  let started = 0

  return {
    latest: () => latest,
    /** Looks again. A slow look never replaces what a later one found. */
    async refresh() {
      started += 1
      const own = started
      const found = await lookUp()
      if (own === started) latest = found
    },
  }
}

/**
 * An app opened from the macOS Finder or Dock doesn't inherit the proxy that a shell has, so the system's own settings
 * stand in. Only HTTPS goes that way: a plain HTTP request through the runtime's proxy never ends.
 */
export async function systemProxyEnvironment({
  platform = process.platform,
  env = process.env,
  run = commandOutput,
}: {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  run?: CommandOutput
} = {}): Promise<ProxyEnvironment> {
  if (platform !== 'darwin' || NAMED.some((name) => env[name])) return {}
  const system = readProxySettings(await run('/usr/sbin/scutil', ['--proxy']))
  if (!system) return {}
  const own = [env.NO_PROXY, env.no_proxy]
    .flatMap((list) => list?.split(',') ?? [])
    .map((entry) => entry.trim())
    .filter(Boolean)
  // The runtime knows this sign for every host only when it stands alone.
  if (own.includes('*')) return {}
  const direct = [...new Set([...own, ...system.exceptions.map(asRange), ...LOOPBACK])].join(',')
  return {
    HTTPS_PROXY: system.https,
    https_proxy: system.https,
    NO_PROXY: direct,
    no_proxy: direct,
    NODE_USE_ENV_PROXY: '1',
  }
}

/** Reads nested `key : value` lines, where a line ending in "{" opens a level. Inner levels can hold the same keys. */
function readProxySettings(printed: string) {
  const settings = new Map<string, string>()
  const exceptions: string[] = []
  const levels: string[] = []
  for (const line of printed.split('\n').map((each) => each.trim())) {
    const [, key = '', value = ''] = /^(\S+) : (.*)$/.exec(line) ?? []
    if (line === '}') levels.pop()
    else if (line.endsWith('{')) levels.push(key)
    else if (levels.length === 1) settings.set(key, value.trim())
    else if (levels.length === 2 && levels[1] === 'ExceptionsList' && value) exceptions.push(value)
  }

  const host = settings.get('HTTPSProxy')
  const port = settings.get('HTTPSPort') ?? ''
  const usable = /^\d+$/.test(port) && Number(port) >= 1 && Number(port) <= 65_535
  if (settings.get('HTTPSEnable') !== '1' || !host || !usable) return undefined
  return { https: `http://${host.includes(':') ? `[${host}]` : host}:${Number(port)}`, exceptions }
}

/** The runtime knows "first-last" but not "169.254/16", as macOS writes it. Anything else stays as it is. */
function asRange(entry: string): string {
  const [, address = '', prefix = ''] = /^(\d{1,3}(?:\.\d{1,3}){0,3})\/(\d{1,2})$/.exec(entry) ?? []
  const parts = address.split('.').map(Number)
  if (!address || parts.some((part) => part > 255) || Number(prefix) > 32) return entry
  const value = [0, 1, 2, 3].reduce((sum, index) => sum * 256 + (parts[index] ?? 0), 0)
  const size = 2 ** (32 - Number(prefix))
  const first = Math.floor(value / size) * size
  return `${dotted(first)}-${dotted(first + size - 1)}`
}

const dotted = (address: number) => [3, 2, 1, 0].map((byte) => Math.floor(address / 256 ** byte) % 256).join('.')
