import type { Profile } from '../../../platform/profiles.ts'
import { dropOthersCookies } from '../servers/others-cookies.ts'

/**
 * Takes away what the server at an address knows as the person's sign-in, with all that its pages have stored. The cookies
 * of other servers on that host stay.
 */
export async function dropSignIn(
  origin: string,
  { cookies, clear }: Pick<Profile, 'cookies' | 'clear'>,
  about: { readonly isStranger?: boolean } = {},
) {
  const { hostname, port, protocol } = new URL(origin)
  const at = Number(port || (protocol === 'https:' ? 443 : 80))
  for (const { name, domain, path, port = at } of await cookies.list())
    if (domain === hostname && port === at) await cookies.remove(origin + path, name)
  await dropOthersCookies(cookies, origin, { isForgotten: true, ...about })
  await clear({ origin, kinds: ['local-storage', 'indexed-db', 'service-workers', 'cache-storage', 'files'] })
}
