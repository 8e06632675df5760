import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { BlockList, isIP } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { isLoopback } from './loopback.ts'
import { type ProxyServer, readProxyServer } from './proxy-server.ts'

/** How long the network's own rules for a host are taken as known, and how long that nobody could say them. */
const KEPT_MS = 300_000
const UNKNOWN_MS = 10_000

/** The proxy by which a host is reached, if any. The desktop may have to be asked. */
export type Way = (host: string) => ProxyServer | undefined | Promise<ProxyServer | undefined>

/** The proxy that the person's network needs, for a host. */
export interface SystemProxy extends Way {
  /** Hosts elsewhere that need none, as the engine lists them. */
  readonly exempt: readonly string[]
}

/** Reads the proxy settings of the environment, or else of the desktop. */
export async function readSystemProxy({
  env,
  before,
  run = async (program, args) => (await promisify(execFile)(program, args, { timeout: 1000 })).stdout,
  lookUp,
  log,
}: {
  env: NodeJS.ProcessEnv
  /** What was read last. It holds where the desktop doesn't answer in time, as on a busy computer. */
  before?: SystemProxy | undefined
  run?: (program: string, args: string[]) => Promise<string>
  /** Asks the desktop by which proxies an address is reached, the best first. Fails while it can't say. */
  lookUp: (url: string) => Promise<readonly string[]>
  log: (line: string) => void
}): Promise<SystemProxy | undefined> {
  const named = (name: string) => env[name] || env[name.toUpperCase()]
  const address = named('https_proxy') ?? named('all_proxy') ?? named('http_proxy')
  if (address) return through(address, (named('no_proxy') ?? '').split(','), log)
  const desktop = env.XDG_CURRENT_DESKTOP ?? ''
  if (/kde/i.test(desktop)) {
    const folder = env.XDG_CONFIG_HOME || join(env.HOME ?? '/', '.config')
    return ofKde(await readFile(join(folder, 'kioslaverc'), 'utf8').catch(() => ''), lookUp, log)
  }
  if (!/gnome|unity|cinnamon|budgie|pantheon/i.test(desktop)) return

  const text = await run('gsettings', ['list-recursively', 'org.gnome.system.proxy']).catch(() => undefined)
  if (text === undefined) return before
  const setting = (key: string) => new RegExp(`^org\\.gnome\\.system\\.proxy${key} (.*)$`, 'm').exec(text)?.[1] ?? ''
  const plain = (key: string) => setting(key).replace(/^'|'$/g, '')
  if (plain(' mode') === 'auto') return byRules(lookUp)
  if (plain(' mode') !== 'manual') return
  const scheme = plain('.https host') ? 'https' : plain('.socks host') ? 'socks' : 'http'
  const host = plain(`.${scheme} host`)
  if (!host) return
  const ignored = [...setting(' ignore-hosts').matchAll(/'([^']*)'/g)].map(([, entry = '']) => entry)
  return through(`${scheme === 'socks' ? 'socks5' : 'http'}://${host}:${plain(`.${scheme} port`)}`, ignored, log)
}

/** In this file, the port stands behind a blank. */
function ofKde(text: string, lookUp: (url: string) => Promise<readonly string[]>, log: (line: string) => void) {
  const [, section = ''] = /^\[Proxy Settings\].*$((?:\n(?!\[).*)*)/m.exec(text) ?? []
  const setting = (key: string) => new RegExp(`^${key}(?:\\[.*\\])?=(.*)$`, 'm').exec(section)?.[1]?.trim() ?? ''
  const type = setting('ProxyType')
  if (type === '2' || type === '3') return byRules(lookUp)
  const address = setting('httpsProxy') || setting('socksProxy') || setting('httpProxy')
  if (type !== '1' || !address) return
  const named = setting('NoProxyFor').split(',')
  return through(address.replace(/ (?=\d+$)/, ':'), named, log, { onlyThese: setting('ReversedException') === 'true' })
}

/** The network has a rule for each host, which the desktop knows how to read. */
function byRules(lookUp: (url: string) => Promise<readonly string[]>): SystemProxy {
  const known = new Map<string, Promise<ProxyServer | undefined>>()

  function ask(host: string) {
    const asked = lookUp(`https://${isIP(host) === 6 ? `[${host}]` : host}/`)
    const forgetAfter = (ms: number) => () => void setTimeout(() => known.delete(host), ms).unref()
    asked.then(forgetAfter(KEPT_MS), forgetAfter(UNKNOWN_MS))
    return asked.then(firstUsable, () => undefined)
  }

  function way(host: string) {
    const answer = known.get(host) ?? ask(host)
    known.set(host, answer)
    return answer
  }
  return Object.assign(way, { exempt: [] })
}

function firstUsable(addresses: readonly string[]): ProxyServer | undefined {
  for (const address of addresses) {
    if (address.startsWith('direct:')) return undefined
    try {
      return readProxyServer(address)
    } catch {
      // Of a kind that nobody here speaks.
    }
  }
  return undefined
}

function through(
  address: string,
  exceptions: string[],
  log: (line: string) => void,
  { onlyThese = false } = {},
): SystemProxy | undefined {
  try {
    const server = readProxyServer(address.includes('://') ? address : `http://${address}`)
    const direct = exempt(exceptions)
    const way = (host: string) => (direct(host) === onlyThese ? server : undefined)
    return Object.assign(way, { exempt: onlyThese ? [] : exceptions.flatMap(listed) })
  } catch (error) {
    log(`the system's proxy is not used: ${(error as Error).message}`)
    return
  }
}

/** Hosts named by entries such as "example.com", "*.example.com", "10.0.0.0/8" or "*". */
function exempt(entries: string[]) {
  const networks = new BlockList()
  const names: string[] = []
  for (const entry of entries.map((one) => one.trim().toLowerCase()).filter(Boolean)) {
    const [address = '', bits] = entry.split('/')
    const kind = isIP(address) === 6 ? 'ipv6' : 'ipv4'
    if (isIP(address)) networks.addSubnet(address, Number(bits ?? (kind === 'ipv6' ? 128 : 32)), kind)
    else names.push(entry.replace(/^\*?\./, ''))
  }
  return (host: string) =>
    isIP(host)
      ? networks.check(host, isIP(host) === 6 ? 'ipv6' : 'ipv4') || names.includes('*')
      : names.some((name) => name === '*' || host === name || host.endsWith(`.${name}`))
}

const here = ['127.0.0.1', '0.0.0.0', '::1', '::']

/** What the engine makes of an entry. None for any that would have this computer's own addresses among them. */
function listed(given: string): string[] {
  const entry = given.trim().toLowerCase()
  const [address = '', bits = isIP(address) === 6 ? 128 : 32] = entry.split('/')
  if (isIP(address)) {
    const network = new BlockList()
    network.addSubnet(address, Number(bits), isIP(address) === 6 ? 'ipv6' : 'ipv4')
    return here.some((one) => network.check(one, isIP(one) === 6 ? 'ipv6' : 'ipv4')) ? [] : [`${address}/${bits}`]
  }
  const name = entry.replace(/^\*?\./, '')
  const isName = /^[a-z\d.-]+$/.test(name) && URL.parse(`http://${name}`)?.hostname === name && !isLoopback(name)
  return isName ? [name, `*.${name}`] : []
}
