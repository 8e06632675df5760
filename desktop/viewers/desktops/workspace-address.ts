import { isOwnComputer } from '../../ground/safe-address.ts'
import { desktopViewerUrl } from './viewer-address.ts'

/**
 * A virtual machine's page here, for watching or for working in it. The page reads which one it is for from its query, and
 * only as it loads. All else, its password too, stays in the fragment, which no request sends.
 */
export function desktopWorkspaceUrl(rawUrl: unknown, interactive = false): URL {
  const url = desktopViewerUrl(rawUrl)
  if (!isOwnComputer(url)) throw new Error('Local VM desktops must use a loopback address')
  const settings = new URLSearchParams(url.hash.slice(1))
  settings.delete('view_only')
  url.hash = settings.toString()
  url.searchParams.set('view_only', String(!interactive))
  return url
}

/** Whose page it is, without anything that could be a password. */
export const desktopWorkspaceIdentity = ({ protocol, host, pathname }: URL) => `${protocol}//${host}${pathname}`
