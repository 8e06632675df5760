import type { LocalRequest, Profiles } from '../../../platform/profiles.ts'
import { DESKTOP_MUTATION_HEADER } from './desktop-server-auth.ts'
import { DESKTOP_PORTS, RELAY_PORTS, SPARE_PORTS } from './local-server.ts'

const SCHEMES = ['http:', 'https:', 'ws:', 'wss:']
const THIS_COMPUTER = /^(localhost|.*\.localhost|0\.0\.0\.0|127\..*|::|::1|::ffff:7f[0-9a-f]{2}:.*)$/

/** Whether an address reaches the server's port on this computer, however it is written. */
export function targetsServer(url: string, serverPort: number): boolean {
  const parsed = URL.parse(url)
  if (!parsed || !SCHEMES.includes(parsed.protocol)) return false
  const host = parsed.hostname.replace(/^\[|\]$|\.$/g, '').toLowerCase()
  const secure = parsed.protocol === 'https:' || parsed.protocol === 'wss:'
  return THIS_COMPUTER.test(host) && Number(parsed.port || (secure ? 443 : 80)) === serverPort
}

/**
 * The window is signed in to its own server by a header that is added beneath its pages; all other sessions are kept
 * off the server's port. Remote places' pages live in the window's session too, so a request must also come from a
 * page of the server itself, or from a load that the app began. While the server is away, another program may have its
 * port: the window asks nobody there, or that one would learn its token, and its page pass for this computer's.
 */
export function installServerSessions({
  profiles,
  serverPort,
  isServing,
  ownerToken,
}: {
  profiles: Profiles
  serverPort: () => number
  isServing: () => boolean
  ownerToken: () => string | undefined
}) {
  const own = profiles.get()
  /**
   * Where the server is, was or may be at a later start. Whoever else has such a port now never gets into the window: what
   * their page left there, a worker above all, would be this computer's page then.
   */
  const ports = new Set<number>([...DESKTOP_PORTS, ...SPARE_PORTS, ...RELAY_PORTS])
  own.localRequests((request) => {
    const port = serverPort()
    const serving = isServing()
    for (const one of ports.add(port))
      if ((one !== port || !serving) && targetsServer(request.url, one)) return 'refuse'
    const token = ownerToken()
    if (!serving || !token || !isForServer(request.url, port) || !isOwnPage(request, port)) return undefined
    return { [DESKTOP_MUTATION_HEADER]: token }
  })
  profiles.onMade((profile) => {
    if (profile === own) return
    profile.localRequests(({ url }) => (targetsServer(url, serverPort()) ? 'refuse' : undefined))
  })
}

function isForServer(url: string, port: number): boolean {
  const parsed = URL.parse(url)
  if (!parsed || (parsed.protocol !== 'http:' && parsed.protocol !== 'ws:')) return false
  return parsed.hostname === '127.0.0.1' && Number(parsed.port || 80) === port
}

function isOwnPage({ headers }: LocalRequest, port: number): boolean {
  const site = headers['sec-fetch-site']
  if (headers.origin) return headers.origin === `http://127.0.0.1:${port}`
  return site === 'same-origin' || site === 'none'
}
