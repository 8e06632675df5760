import type { IncomingHttpHeaders } from 'node:http'
import { BlockList } from 'node:net'
import { networkInterfaces } from 'node:os'
import { isPrivateHost } from '../../desktop/places/servers/server-address.ts'
import { isWithin } from '../../desktop/places/servers/tailnet.ts'

/** A home with several networks has them all within its share of the provider's, which is no larger than this. */
const HOME_BITS = 48

/**
 * Whether the address that a request names can have led it here. A private one does so only from near: whoever names one
 * from the open internet passes on what somebody in another network asked them.
 */
export function isNamedFromNear(
  { host, 'x-forwarded-for': before = [] }: IncomingHttpHeaders,
  from = '',
  interfaces = networkInterfaces,
): boolean {
  if (!isPrivateHost(URL.parse(`http://${host}`)?.hostname ?? '')) return true
  const here = new BlockList()
  for (const { address, cidr, family, internal } of Object.values(interfaces()).flatMap((all = []) => all)) {
    if (internal || !cidr) continue
    const bits = Math.min(HOME_BITS, Number(cidr.split('/')[1]))
    here.addSubnet(address, bits, family === 'IPv6' ? 'ipv6' : 'ipv4')
  }
  // Another server or a tunnel may stand before this one, and says for whom it asks.
  const senders = [from, before]
    .flat()
    .join()
    .split(',')
    .map((one) => one.trim().replace(/%.*/, ''))
  return senders.every((one) => !one || isPrivateHost(one) || isWithin(here, one))
}
