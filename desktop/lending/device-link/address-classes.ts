import { BlockList, type IPVersion, isIP } from 'node:net'
import type { NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import { isWithin, tailnetInterfaceAddresses } from '../../places/servers/tailnet.ts'

type Interfaces = ReturnType<typeof networkInterfaces>

/** What an address leads to, as seen from this computer. */
type AddressClass = 'public' | 'loopback' | 'this-machine' | 'private' | 'link-local' | 'metadata' | 'reserved'

/** Where clouds tell their machines who they are, keys included. */
const metadata = networks('169.254.169.254/32', '100.100.100.200/32', 'fd00:ec2::254/128')
const loopback = networks('127.0.0.0/8', '::1/128')
/** Nobody has them, many hear them, or they hide an IPv4 address that nothing here could judge. */
const reserved = networks(
  ...['0.0.0.0/8', '198.18.0.0/15', '224.0.0.0/3'],
  ...['::/96', '64:ff9b:1::/48', '2001::/32', 'ff00::/8'],
)
const linkLocal = networks('169.254.0.0/16', 'fe80::/10')
const privateNetworks = networks('10.0.0.0/8', '100.64.0.0/10', '172.16.0.0/12', '192.168.0.0/16', 'fc00::/7')

/** Networks whose addresses lead to an IPv4 address, each with the first of the two groups that hold it. */
const TRANSLATED = [
  { network: networks('64:ff9b::/96'), group: 6 },
  { network: networks('2002::/16'), group: 1 },
]

/** A wider network than this is no home: a VPN that takes all traffic has the whole internet for its own. */
const WIDEST: Readonly<Record<IPVersion, number>> = { ipv4: 8, ipv6: 16 }

/** `own`: this computer's own addresses. The order decides where networks overlap. */
export function addressClass(raw: string, own: BlockList): AddressClass {
  const address = withoutZone(raw)
  if (!isIP(address)) return 'reserved'
  const embedded = embeddedIPv4(address)
  if (embedded) return addressClass(embedded, own)
  if (isWithin(metadata, address)) return 'metadata'
  if (isWithin(loopback, address)) return 'loopback'
  if (isWithin(reserved, address)) return 'reserved'
  if (isWithin(linkLocal, address)) return 'link-local'
  if (isWithin(own, address)) return 'this-machine'
  return isWithin(privateNetworks, address) ? 'private' : 'public'
}

/** The address that a translated one leads to. */
function embeddedIPv4(address: string): string | undefined {
  if (isIP(address) !== 6) return undefined
  const translated = TRANSLATED.find(({ network }) => isWithin(network, address))
  if (!translated) return undefined
  const [high = 0, low = 0] = groupsOf(address).slice(translated.group)
  return [high >> 8, high & 255, low >> 8, low & 255].join('.')
}

/** The eight numbers of an IPv6 address. */
function groupsOf(address: string): number[] {
  const plain = address.replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_, a, b, c, d) =>
    [a * 256 + Number(b), c * 256 + Number(d)].map((group) => group.toString(16)).join(':'),
  )
  const [before = [], after = []] = plain.split('::').map((side) => side.split(':').filter(Boolean))
  const between = Array(8 - before.length - after.length).fill('0')
  return [...before, ...between, ...after].map((group) => Number.parseInt(group, 16))
}

export function ownAddresses(interfaces: Interfaces): BlockList {
  const own = new BlockList()
  for (const { address, family } of entriesOf(interfaces)) own.addAddress(withoutZone(address), versionOf(family))
  return own
}

export const ownTailnetAddresses = (interfaces: Interfaces): BlockList =>
  networks(...tailnetInterfaceAddresses(interfaces).map((address) => `${address}/${isIP(address) === 6 ? 128 : 32}`))

/** The networks that this computer is in. */
export function ownNetworks(interfaces: Interfaces): BlockList {
  const own = new BlockList()
  for (const { cidr, family } of entriesOf(interfaces)) {
    const [address = '', bits = ''] = (cidr ?? '').split('/')
    const isNetwork = isIP(withoutZone(address)) && /^\d+$/.test(bits) && Number(bits) >= WIDEST[versionOf(family)]
    if (isNetwork) own.addSubnet(withoutZone(address), Number(bits), versionOf(family))
  }
  return own
}

const entriesOf = (interfaces: Interfaces): NetworkInterfaceInfo[] =>
  Object.values(interfaces).flatMap((entries = []) => entries)
const versionOf = (family: string): IPVersion => (family === 'IPv6' ? 'ipv6' : 'ipv4')
export const withoutZone = (address: string) => address.replace(/%.*/s, '')

function networks(...all: string[]): BlockList {
  const list = new BlockList()
  for (const one of all) {
    const [address = '', bits] = one.split('/')
    list.addSubnet(address, Number(bits), isIP(address) === 6 ? 'ipv6' : 'ipv4')
  }
  return list
}
