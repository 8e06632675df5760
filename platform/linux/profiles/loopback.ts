import type { IncomingHttpHeaders } from 'node:http'
import { BlockList, isIP } from 'node:net'
import { hostname, networkInterfaces } from 'node:os'

const own = new BlockList()
own.addSubnet('127.0.0.0', 8)
own.addSubnet('0.0.0.0', 8)
own.addAddress('::1', 'ipv6')
own.addAddress('::', 'ipv6')

/** Whether a host, as `URL.hostname` spells it, is this computer by its loopback name or address. */
export function isLoopback(host: string): boolean {
  const name = host
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '')
  const kind = isIP(name)
  if (kind) return own.check(name, kind === 4 ? 'ipv4' : 'ipv6')
  return name === 'localhost' || name.endsWith('.localhost')
}

/** Whether an address is a site's that isn't on this computer. */
export const isElsewhere = (url: string) => /^https?:/.test(url) && !isLoopback(URL.parse(url)?.hostname ?? '')

/** Whether a host is this computer by its own name, in whatever network, or by an address that it has in one. */
export function isOwnHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$/g, '')
  const first = (names: string) => names.toLowerCase().split('.', 1)[0]
  if (!isIP(name)) return first(name) === first(hostname())
  return Object.values(networkInterfaces()).some((all) => all?.some(({ address }) => address === name))
}

export interface ShownPage {
  readonly url: string
  /** Whether a frame in it shows a site from elsewhere, or one was left in its session a moment ago. */
  readonly hasSite: boolean
}

/**
 * Whether a page of this computer's asks, by headers that no page can forge. The engine lets others reach the programs
 * here only if the person allows it, but doesn't look where a proxy leads. Whole pages are the guards' to judge. Frames
 * without an origin, as chat apps are shown in, don't say where they are: then the session's pages tell. A site that is
 * shown in one of them can keep silent as well, so that beside it only the pages' own servers are asked.
 */
export function isAskedHere(headers: IncomingHttpHeaders, host: string, pages: readonly ShownPage[]): boolean {
  const { origin, referer, 'sec-fetch-site': site, 'sec-fetch-dest': what } = headers
  if (what === 'document') return true
  const asker = origin === 'null' ? referer : (origin ?? referer)
  if (asker) return isLoopback(URL.parse(asker)?.hostname ?? '')
  // Some spellings of this computer are told only that a document is wanted.
  if (site ? site !== 'cross-site' : headers['upgrade-insecure-requests'] !== undefined) return true
  const shown = pages.filter(({ url }) => url.startsWith('http'))
  if (!shown.length || !shown.every(({ url }) => isLoopback(new URL(url).hostname))) return false
  return !shown.some(({ hasSite }) => hasSite) || shown.some(({ url }) => new URL(url).host === host)
}

/**
 * The host to connect to. The engine takes every name below "localhost" for this computer; the system's own look-up
 * may not know them.
 */
export function reachable(host: string): string {
  const name = host.replace(/^\[|\]$/g, '')
  return isLoopback(name) && !isIP(name) ? 'localhost' : name
}

const sealed = ['https://*', 'wss://*']
const letters = [...'abcdefghijklmnopqrstuvwxyz']

/**
 * Hosts that the engine reaches without the proxy: all but this computer's. "*" would let through the addresses that
 * mean "any address of mine" (0.0.0.0 and [::]), so the first characters of every other host are listed. A name that
 * begins as the first of these has a letter.
 */
export const allButLoopback = [
  ...[...'123456789_', ...letters].map((first) => `${first}*`),
  ...letters.map((letter) => `0*${letter}*`),
  '2000::/3',
  'fc00::/7',
  'fe80::/10',
  '<-loopback>',
  // Nothing could be added inside a sealed connection, nor seen who asks: the engine itself keeps pages from elsewhere out.
  ...sealed,
].join(';')

/** The same for pages of a server here that has this computer's own name or network address. */
export const plainAlone = ['<-loopback>', ...sealed].join(';')
