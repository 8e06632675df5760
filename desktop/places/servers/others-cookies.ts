import type { Cookies } from '../../../platform/profiles.ts'

/** So many letters together no server refuses. */
const HARMLESS = 4_000

/**
 * Removes what servers had the window keep for the whole domain of a place, where it is a lot. Each server there is sent
 * that, and refuses every request from some size on. A mere sign-in, which may be for several of them, stays.
 */
export async function dropOthersCookies(
  cookies: Pick<Cookies, 'list' | 'set'>,
  origin: string,
  {
    isForgotten = false,
    isStranger = false,
  }: {
    /** The place needs none of its own any more. */
    readonly isForgotten?: boolean
    /** Somebody else answers there by now, for whom no sign-in is meant. */
    readonly isStranger?: boolean
  } = {},
): Promise<void> {
  const { hostname } = new URL(origin)
  const host = isForgotten ? `.${hostname}` : hostname
  const others = (await cookies.list()).filter(({ domain }) => domain.startsWith('.') && host.endsWith(domain))
  const letters = others.reduce((sum, { name, value }) => sum + name.length + value.length, 0)
  if (letters <= HARMLESS && !isStranger) return
  // Removed by its name, one would take the place's own of that name with it: the person's sign-in, perhaps.
  await Promise.all(others.map((cookie) => cookies.set(origin + cookie.path, { ...cookie, expires: 1 })))
}
