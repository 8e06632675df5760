import { execFile } from 'node:child_process'
import { BlockList, isIP } from 'node:net'
import { promisify } from 'node:util'
import { isLoopback } from './loopback.ts'
import { type ProxyServer, readProxyServer } from './proxy-server.ts'

/** The proxy that the person's network needs, for a host. */
export interface SystemProxy {
  (host: string): ProxyServer | undefined
  /** Hosts elsewhere that need none, as the engine lists them. */
  readonly exempt: readonly string[]
}

/** Reads the proxy settings of the environment, or else of the desktop. */
export async function readSystemProxy({
  env,
  before,
  run = async (program, args) => (await promisify(execFile)(program, args, { timeout: 1000 })).stdout,
  log,
}: {
  env: NodeJS.ProcessEnv
  /** What was read last. It holds where the desktop doesn't answer in time, as on a busy computer. */
  before?: SystemProxy | undefined
  run?: (program: string, args: string[]) => Promise<string>
  log: (line: string) => void
}): Promise<SystemProxy | undefined> {
  const named = (name: string) => env[name] || env[name.toUpperCase()]
  const address = named('https_proxy') ?? named('all_proxy') ?? named('http_proxy')
  if (address) return through(address, (named('no_proxy') ?? '').split(','), log)
  if (!/gnome|unity|cinnamon|budgie|pantheon/i.test(env.XDG_CURRENT_DESKTOP ?? '')) return

  const text = await run('gsettings', ['list-recursively', 'org.gnome.system.proxy']).catch(() => undefined)
  if (text === undefined) return before
  const setting = (key: string) => new RegExp(`^org\\.gnome\\.system\\.proxy${key} (.*)$`, 'm').exec(text)?.[1] ?? ''
  const plain = (key: string) => setting(key).replace(/^'|'$/g, '')
  if (plain(' mode') === 'auto') log("the desktop's automatic proxy configuration is not followed")
  if (plain(' mode') !== 'manual') return
  const scheme = plain('.https host') ? 'https' : plain('.socks host') ? 'socks' : 'http'
  const host = plain(`.${scheme} host`)
  if (!host) return
  const ignored = [...setting(' ignore-hosts').matchAll(/'([^']*)'/g)].map(([, entry = '']) => entry)
  return through(`${scheme === 'socks' ? 'socks5' : 'http'}://${host}:${plain(`.${scheme} port`)}`, ignored, log)
}

function through(address: string, exceptions: string[], log: (line: string) => void): SystemProxy | undefined {
  try {
    const server = readProxyServer(address.includes('://') ? address : `http://${address}`)
    const direct = exempt(exceptions)
    const way = (host: string) => (direct(host) ? undefined : server)
    return Object.assign(way, { exempt: exceptions.flatMap(listed) })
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
