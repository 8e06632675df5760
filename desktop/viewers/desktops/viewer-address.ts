import { isSafeAddress } from '../../ground/safe-address.ts'

const LONGEST = 16_384

/** Another desktop's own page. Its query and fragment may hold a password, so no refusal repeats any of the address. */
export function desktopViewerUrl(rawUrl: unknown): URL {
  if (typeof rawUrl !== 'string' || !rawUrl.trim()) throw new Error('A desktop viewer address is required')
  if (rawUrl.length > LONGEST) throw new Error('The desktop viewer address is too long')
  const url = URL.parse(rawUrl)
  if (!url) throw new Error('The desktop viewer address is invalid')
  if (!isSafeAddress(url)) throw new Error('The desktop viewer must use HTTPS or the local VM address')
  if (url.username || url.password) throw new Error('Desktop viewer credentials must not use URL user info')
  return url
}

export const isViewerAddress = (rawUrl: unknown): boolean => {
  try {
    return Boolean(desktopViewerUrl(rawUrl))
  } catch {
    return false
  }
}

export const sameDesktopViewerOrigin = (rawUrl: unknown, origin: string): boolean =>
  isViewerAddress(rawUrl) && URL.parse(String(rawUrl))?.origin === origin
