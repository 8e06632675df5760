import type { Profile } from '../../../platform/profiles.ts'

/**
 * Takes away what the server at an address knows as the person's sign-in, with all that its pages have stored. The cookies
 * of other servers on that host stay, but none for its whole domain: those go to the person's other servers there, which let
 * nobody in who comes with too many.
 */
export async function dropSignIn(origin: string, { cookies, clear }: Pick<Profile, 'cookies' | 'clear'>) {
  const { hostname, port, protocol } = new URL(origin)
  const at = Number(port || (protocol === 'https:' ? 443 : 80))
  for (const { name, domain, path, port = at } of await cookies.list())
    if ((domain === hostname && port === at) || (domain.startsWith('.') && `.${hostname}`.endsWith(domain)))
      await cookies.remove(origin + path, name)
  await clear({ origin, kinds: ['local-storage', 'indexed-db', 'service-workers', 'cache-storage', 'files'] })
}
