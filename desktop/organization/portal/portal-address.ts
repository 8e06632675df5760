import { isSafeAddress } from '../../ground/safe-address.ts'

/** The origin of an organization's portal, as the person typed it. Fails unless it is that alone, and safe on its way. */
export function portalOrigin(typed: unknown): string {
  const url = URL.parse(String(typed).trim())
  const isMore = !url || url.username || url.password || url.search || url.hash || url.pathname !== '/'
  if (isMore || !isSafeAddress(url))
    throw new Error("Enter the exact HTTPS address of your organization's Admin portal.")
  return url.origin
}
