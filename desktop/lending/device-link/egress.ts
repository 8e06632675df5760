import { type BlockList, connect, isIP, type LookupFunction } from 'node:net'
import { networkInterfaces } from 'node:os'
import type { IsAnothers } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isWithin } from '../../places/servers/tailnet.ts'
import { addressClass, ownAddresses, ownNetworks, ownTailnetAddresses, withoutZone } from './address-classes.ts'
import { whyNotConnected } from './connection.ts'
import type { StreamAnswer } from './link-mux.ts'
import { addressesOf } from './names.ts'

const WEB_PORTS = [80, 443]
const HOST_MOST = 255
/** Such names always mean this computer, whatever a resolver says. */
const LOCAL_NAME = /^([^.]+\.)*localhost\.?$/i
const LOOPBACK = ['127.0.0.1', '::1']
const HERE = ['loopback', 'this-machine']

type Interfaces = ReturnType<typeof networkInterfaces>
type Refusal = 'port' | 'home-network' | 'metadata' | 'link-local' | 'reserved'

export interface Site {
  readonly host: unknown
  readonly port: unknown
}
export interface SiteEgress {
  open(site: Site): Promise<StreamAnswer>
}

export interface EgressNeeds {
  /** The ports of this computer that nobody elsewhere may use: the app's, and those by which browsers are driven. */
  ownPorts(): Promise<readonly number[]>
  readonly isAnothers?: IsAnothers
  /** The address at which others see this computer. */
  seenAs(): string | undefined
  readonly resolve?: (host: string) => Promise<readonly string[]>
  readonly interfaces?: () => Interfaces
  readonly connect?: typeof connect
  readonly clock?: Clock
}

/**
 * This computer's own word on each connection that is asked for from elsewhere. Sites here and on the person's own network
 * are reached by their address, all others on the ports of the web.
 */
export function createDeviceEgress({
  ownPorts,
  isAnothers = () => false,
  seenAs,
  resolve = addressesOf,
  interfaces = networkInterfaces,
  connect: dial = connect,
  clock = realClock,
}: EgressNeeds): SiteEgress {
  return {
    async open({ host, port }) {
      if (typeof host !== 'string' || !host || host.length > HOST_MOST || !isPort(port)) return { refused: 'reserved' }
      const isLocalName = LOCAL_NAME.test(host)
      const found = isIP(host) ? [host] : isLocalName ? LOOPBACK : await resolve(host).catch(() => [])
      const now = interfaces()
      const own = ownAddresses(now)
      // Another user of this computer can take the port of a site here, and would be sent the sign-in at that.
      const isTaken = (address: string) => HERE.includes(addressClass(address, own)) && isAnothers(address, port)
      const addresses = found.filter((address) => !isTaken(address))
      if (addresses.length === 0 && found.length > 0) return { refused: 'port' }
      const refused = refusalOf(port, addresses, {
        own,
        home: homeNetworks(now, seenAs()),
        tailnet: ownTailnetAddresses(now),
        // Where they can't be told, none of this computer's ports is reached.
        ownPorts: await ownPorts().catch(() => [port]),
        isNamed: !isIP(host) && !isLocalName,
      })
      if (refused) return { refused }
      return addresses.length > 0 ? connectTo(host, port, addresses) : { failed: 'unreachable' }
    },
  }

  /** Only to addresses that were judged: a second look-up could bring others. */
  async function connectTo(host: string, port: number, addresses: readonly string[]): Promise<StreamAnswer> {
    const judged = addresses.map((address) => ({ address, family: isIP(address) }))
    const lookup: LookupFunction = (_, { all }, found) => {
      if (all) found(null, judged)
      else found(null, judged[0]?.address ?? '', judged[0]?.family)
    }
    const socket = dial({ host, port, lookup, allowHalfOpen: true, autoSelectFamily: true, noDelay: true })
    const failed = await whyNotConnected(socket, clock)
    return failed ? { failed } : { socket }
  }
}

/** Why this computer doesn't connect to a port at these addresses. All of them must pass. */
export function refusalOf(
  port: number,
  addresses: readonly string[],
  about: {
    readonly own: BlockList
    readonly home: BlockList
    /**
     * This computer's own addresses on its tailnet. There, Tailscale may lead to the app's server from any port. Sites here
     * are reached as localhost.
     */
    readonly tailnet: BlockList
    readonly ownPorts: readonly number[]
    /** Whoever keeps a name decides where it leads, also home. */
    readonly isNamed: boolean
  },
): Refusal | undefined {
  for (const address of addresses) {
    const kind = addressClass(address, about.own)
    if (kind === 'metadata' || kind === 'link-local' || kind === 'reserved') return kind
    const isHome = kind !== 'public' || isWithin(about.home, withoutZone(address))
    if (isHome && about.isNamed) return 'home-network'
    const isOwn = about.ownPorts.includes(port) || addressClass(address, about.tailnet) === 'this-machine'
    if (isHome ? isOwn : !WEB_PORTS.includes(port)) return 'port'
  }
  return undefined
}

/** Also the public addresses that are the person's own. */
export function homeNetworks(interfaces: Interfaces, seenAs: string | undefined): BlockList {
  const home = ownNetworks(interfaces)
  const family = isIP(seenAs ?? '')
  if (seenAs && family) home.addAddress(withoutZone(seenAs), family === 6 ? 'ipv6' : 'ipv4')
  return home
}

const isPort = (port: unknown): port is number => Number.isInteger(port) && Number(port) > 0 && Number(port) <= 65_535
