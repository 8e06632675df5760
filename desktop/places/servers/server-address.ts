import { BlockList } from 'node:net'
import { isTailnetName, isWithin, plainHost } from './tailnet.ts'

/** Where a server listens unless told otherwise, and a computer that shares itself on a tailnet too. */
export const DEFAULT_PORT = 8799
export const EXAMPLE_ADDRESS = `http://192.168.1.20:${DEFAULT_PORT}`

export type ServerTransport = 'https' | 'tailscale' | 'private-http' | 'loopback'

const thisMachine = new BlockList()
thisMachine.addSubnet('127.0.0.0', 8)
thisMachine.addAddress('::1', 'ipv6')

const privateNetworks = new BlockList()
for (const [network, bits] of [
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['169.254.0.0', 16],
  ['100.64.0.0', 10],
] as const)
  privateNetworks.addSubnet(network, bits)
privateNetworks.addSubnet('fc00::', 7, 'ipv6')
privateNetworks.addSubnet('fe80::', 10, 'ipv6')

const PRIVATE_NAME = /^[a-z0-9-]+$|\.(?:local|home\.arpa)$/

export function isLoopbackHost(host: string): boolean {
  const plain = plainHost(host)
  return /(?:^|\.)localhost$/.test(plain) || isWithin(thisMachine, plain)
}

/** Only this computer or a network under the person's own control reaches it, so plain http gives nothing away. */
export function isPrivateHost(host: string): boolean {
  const plain = plainHost(host)
  return isLoopbackHost(plain) || isTailnetName(plain) || PRIVATE_NAME.test(plain) || isWithin(privateNetworks, plain)
}

export function serverTransport(origin: string): ServerTransport {
  const { protocol, hostname } = new URL(origin)
  // A tailnet encrypts whatever goes over it.
  if (isTailnetName(hostname)) return 'tailscale'
  if (protocol === 'https:') return 'https'
  return isLoopbackHost(hostname) ? 'loopback' : 'private-http'
}

/**
 * Whether another computer can have this address in the next network. A tailnet encrypts, but while it is off, that network
 * says where its names lead.
 */
export const changesWithNetwork = (origin: string) =>
  origin.startsWith('http:') && serverTransport(origin) !== 'loopback'

/** Whether the person's sign-in and secrets may go to this address: nobody on the way must be able to read them. */
export function allowedServerOrigin(origin: string): boolean {
  const url = URL.parse(origin)
  if (!url || url.username || url.password) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && isPrivateHost(url.hostname))
}
