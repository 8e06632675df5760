import { BlockList, isIP } from 'node:net'

/** Every machine of every Tailscale network has a name under it. */
const TAILNET_NAME = /^(?=.{1,253}$)(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+ts\.net$/
const TAILSCALE_ONLY = /^fd7a:115c:a1e0:/i

/** Carriers and other VPNs use the IPv4 range too: an address in it doesn't prove a tailnet by itself. */
const tailscale = new BlockList()
tailscale.addSubnet('100.64.0.0', 10)
tailscale.addSubnet('fd7a:115c:a1e0::', 48, 'ipv6')

/** A host as addresses are compared: an IPv6 one without its brackets, a name without its last dot. */
export const plainHost = (host: string) => host.toLowerCase().replace(/^\[|\]$|\.$/g, '')

export const isTailnetName = (host: string) => TAILNET_NAME.test(plainHost(host))
export const inTailscaleRange = (host: string) => isWithin(tailscale, plainHost(host))

export function isWithin(networks: BlockList, address: string): boolean {
  const family = isIP(address)
  return family !== 0 && networks.check(address, family === 6 ? 'ipv6' : 'ipv4')
}

/** Whether these network interfaces, as Node.js lists them, put this computer on a tailnet. */
export function onTailnet(interfaces: Readonly<Record<string, readonly { address: string }[] | undefined>>): boolean {
  return Object.entries(interfaces).some(([name, entries = []]) => {
    // On macOS the interface has a name like any other tunnel's.
    const ofTailscale = /^tailscale/i.test(name) || entries.some(({ address }) => TAILSCALE_ONLY.test(address))
    return ofTailscale && entries.some(({ address }) => inTailscaleRange(address))
  })
}
