import { BlockList, isIP } from 'node:net'

/** Every machine of every Tailscale network has a name under it, unless a network has names of its own. */
const TAILNET_NAME = /^(?=.{1,253}$)(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+ts\.net$/
const NODE_NAME =
  /^(?=.{1,253}$)(?![\d.]+$)[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?(?:\.[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)+$/
const TAILSCALE_ONLY = /^fd7a:115c:a1e0:/i
const HTTPS_PORT = 443

/** Carriers and other VPNs use the IPv4 range too: an address in it doesn't prove a tailnet by itself. */
const tailscale = new BlockList()
tailscale.addSubnet('100.64.0.0', 10)
tailscale.addSubnet('fd7a:115c:a1e0::', 48, 'ipv6')

/** A host as addresses are compared: an IPv6 one without its brackets, a name without its last dot. */
export const plainHost = (host: string) =>
  host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$|\.$/g, '')

/** An address as others name it: without brackets and zone, and an IPv4 one as such. */
export const bareAddress = (address: string) =>
  address
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$|%.*$/g, '')
    .replace(/^::ffff:(?=\d)/, '')

export const isTailnetName = (host: string) => TAILNET_NAME.test(plainHost(host))
/** Whether a machine of any tailnet can have this name, also of one that has names of its own. */
export const isNodeName = (host: string) => NODE_NAME.test(plainHost(host))
export const inTailscaleRange = (host: string) => isWithin(tailscale, bareAddress(host))
/** Whether only a tailnet reaches this host. */
export const isTailnetHost = (host: string) => isTailnetName(host) || inTailscaleRange(host)

export function isWithin(networks: BlockList, address: string): boolean {
  const family = isIP(address)
  return family !== 0 && networks.check(address, family === 6 ? 'ipv6' : 'ipv4')
}

/** The name of the tailnet that a machine is on, by the machine's own. */
export function tailnetSuffix(host: string): string | undefined {
  const name = plainHost(host)
  // Under Tailscale's name, the first label is the tailnet's.
  const least = isTailnetName(name) ? 4 : 3
  return isNodeName(name) && name.split('.').length >= least ? name.slice(name.indexOf('.') + 1) : undefined
}

/** Whether two machines, or a machine and a tailnet, belong together. Only names under Tailscale's own tell. */
export function sameTailnet(one: string, other: string): boolean {
  const tailnet = (host: string) => (isTailnetName(host) && tailnetSuffix(host)) || plainHost(host)
  return tailnet(one) !== '' && tailnet(one) === tailnet(other)
}

/** Both tailnets, where a server is on another one than this computer is now. */
export function tailnetMismatch(origin: string | undefined, active: string | undefined) {
  const host = (origin && URL.parse(origin)?.hostname) || ''
  const targetTailnet = isTailnetName(host) ? tailnetSuffix(host) : undefined
  if (!targetTailnet || !active || sameTailnet(host, active)) return undefined
  return { targetTailnet, activeTailnet: plainHost(active) }
}

type Interfaces = Readonly<Record<string, readonly { readonly address: string }[] | undefined>>

/** The addresses that this computer has on its tailnet, by its network interfaces as Node.js lists them. */
export function tailnetInterfaceAddresses(interfaces: Interfaces): string[] {
  const ofTailscale = Object.entries(interfaces).filter(
    ([name, entries = []]) =>
      // On macOS the interface has a name like any other tunnel's.
      /^tailscale/i.test(name) || entries.some(({ address }) => TAILSCALE_ONLY.test(address)),
  )
  return tailnetAddresses(ofTailscale.flatMap(([, entries = []]) => entries.map(({ address }) => address)))
}

/** Whether these network interfaces put this computer on a tailnet. */
export const onTailnet = (interfaces: Interfaces) => tailnetInterfaceAddresses(interfaces).length > 0

/** Those of a tailnet alone, each once, and IPv4 first. */
export function tailnetAddresses(addresses: readonly string[]): string[] {
  const own = new Set(addresses.map(bareAddress).filter(inTailscaleRange))
  return [...own].sort((a, b) => Number(a.includes(':')) - Number(b.includes(':')))
}

/** What other computers open. Without https, the tailnet itself encrypts. */
export function tailnetOrigin(name: string, port?: number, https = false): string {
  if (!https) return `http://${authority(name, port)}`
  return `https://${authority(name, port === HTTPS_PORT ? undefined : port)}`
}

/** The names under which a server answers on its tailnet. A page that leads a name of its own there sends that, and is refused. */
export function tailnetHosts({
  name,
  addresses = [],
  port,
  allowCustomDomain = false,
}: {
  name: string
  addresses?: readonly string[]
  port: number
  /** Also a name that isn't under Tailscale's. */
  allowCustomDomain?: boolean
}): Set<string> {
  const isName = isTailnetName(name) || (allowCustomDomain && isNodeName(name))
  const hosts = [...(isName ? [plainHost(name)] : []), ...addresses.map(bareAddress).filter(Boolean)]
  return new Set(hosts.map((host) => authority(host, port)))
}

function authority(host: string, port?: number): string {
  return `${host.includes(':') ? `[${host}]` : host}${port === undefined ? '' : `:${port}`}`
}
