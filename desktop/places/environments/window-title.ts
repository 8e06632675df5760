import { hostOf } from '../../ground/saved-places/cleaning.ts'
import {
  activeRemote,
  type EnvironmentsState,
  listedPlace,
  otherPlaces,
} from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

/** The computer that this app only shows, when it has no server of its own. */
export interface Companion {
  readonly serverName: string
  readonly endpoint: string
}

/** The main window's title, which says whose computer the person is looking at. */
export function workspaceWindowTitle(
  state: EnvironmentsState,
  companion: Companion | undefined,
  homeOrigin: string | undefined,
  t: NativeText,
): string {
  if (companion) return t('native.title.connected', { server: companion.serverName, host: hostOf(companion.endpoint) })
  const active = activeRemote(state)
  if (!active) return 'Marlzelk'
  const { name, origin } = active
  if (listedPlace(active)) return `Marlzelk — ${name}`
  if (origin !== homeOrigin) return t('native.title.hosted', { name, host: hostOf(origin) })
  return otherPlaces(state, homeOrigin) > 0 ? `Marlzelk — ${name}` : 'Marlzelk'
}
