import type { Cookies } from '../../../platform/profiles.ts'

/**
 * Removes what others had the window keep for the whole domain of a Cloud. Each of its servers is sent that, and refuses
 * every request from some size on.
 */
export async function dropOthersCookies(cookies: Pick<Cookies, 'list' | 'remove'>, origin: string): Promise<void> {
  const { hostname } = new URL(origin)
  const others = (await cookies.list(origin)).filter(
    ({ domain }) => domain.startsWith('.') && domain !== `.${hostname}`,
  )
  await Promise.all(others.map(({ name, path }) => cookies.remove(origin + path, name)))
}
