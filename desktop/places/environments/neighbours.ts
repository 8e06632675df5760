import { type EnvironmentsState, isRemote, listedPlace } from '../../ground/saved-places/environments.ts'
import { isLoopbackHost } from '../servers/server-address.ts'

/**
 * Whether others have a say in the server at this address, and the person has another place on its site. Pages could end
 * or change the sessions there, since cookies belong to whole hosts and domains, or set so many that nobody lets the
 * person in any more. A team's Cloud always has such a neighbour: My Cloud, or the one that they may have some day.
 */
export function hasNeighbour(
  { environments }: EnvironmentsState,
  origin: string,
  localOrigin: string,
  /** Whether a host is this computer by its own name or network address. */
  isHere: (host: string) => boolean,
): boolean {
  // A tunnel can have had this computer's port. What its server's pages left apart never becomes this computer's page.
  if (origin === localOrigin) return false
  const servers = environments.filter(isRemote)
  const saved = servers.find((entry) => entry.origin === origin && !entry.home)
  if (!saved || listedPlace(saved)) return saved?.team !== undefined
  // While it is away, any other user here can take its port: only apart does the app see who gets the sign-in.
  if (origin.startsWith('http:') && isHere(new URL(origin).hostname)) return true
  const site = siteOf(origin)
  return [localOrigin, ...servers.map((entry) => entry.origin)].some((one) => one !== origin && siteOf(one) === site)
}

/**
 * At least as wide as a cookie can reach: it may be one that nobody owns, such as "co.uk". This computer is one site,
 * whatever it is called: in the window's own session, nobody else has a port that its server may want.
 */
function siteOf(origin: string): string {
  const { hostname } = new URL(origin)
  if (isLoopbackHost(hostname)) return 'localhost'
  const isAddress = /^\[|\.\d+$/.test(hostname)
  return isAddress ? hostname : hostname.split('.').slice(-2).join('.')
}
