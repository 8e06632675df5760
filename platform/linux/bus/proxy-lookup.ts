import type { Bus, Peer } from './bus.ts'

const resolver: Peer = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  face: 'org.freedesktop.portal.ProxyResolver',
}

/**
 * Asks the desktop by which proxies an address is reached, by the rules that the person's network has for that. The best
 * comes first, such as "http://proxy.example:3128" or "direct://".
 */
export const createProxyLookUp =
  (bus: Pick<Bus, 'call'>) =>
  async (url: string): Promise<readonly string[]> => {
    const [found] = await bus.call(resolver, 'Lookup', 's', [url])
    return Array.isArray(found) ? found.map(String) : []
  }
