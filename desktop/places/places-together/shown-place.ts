import { HOME_SCREEN_PATH } from '../switching/shown-page.ts'
import type { ShownPlace } from './clicks.ts'

/** Which place shows a page at this address. */
export function placeAt(url: string, { here, cloud }: { here: string; cloud: string | undefined }): ShownPlace {
  const { origin, pathname } = URL.parse(url) ?? {}
  if (origin === here) return pathname === HOME_SCREEN_PATH ? 'waking' : 'computer'
  return origin !== undefined && origin === cloud ? 'cloud' : 'other'
}
