import { execFile } from 'node:child_process'
import { BlockList, isIP } from 'node:net'
import { promisify } from 'node:util'
import { type ProxyServer, readProxyServer } from './proxy-server.ts'

/** The proxy that the person's network needs, for a host. */
export type SystemProxy = (host: string) => ProxyServer | undefined

/** Reads the proxy settings of the environment, or else of the desktop. */
export async function readSystemProxy({
  env,
  run = async (program, args) => (await promisify(execFile)(program, args, { timeout: 1000 })).stdout,
  log,
}: {
  env: NodeJS.ProcessEnv
  run?: (program: string, args: string[]) => Promise<string>
  log: (line: string) => void
}): Promise<SystemProxy | undefined> {
  const named = (name: string) => env[name] || env[name.toUpperCase()]
  const address = named('https_proxy') ?? named('all_proxy') ?? named('http_proxy')
  if (address) return through(address, (named('no_proxy') ?? '').split(','), log)
  if (!/gnome|unity|cinnamon|budgie|pantheon/i.test(env.XDG_CURRENT_DESKTOP ?? '')) return

  const text = await run('gsettings', ['list-recursively', 'org.gnome.system.proxy']).catch(() => '')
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
    return (host) => (direct(host) ? undefined : server)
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
