import type { MainWindow } from '../../app/main-window/main-window.ts'
import { isRemote } from '../../ground/saved-places/environments.ts'
import { withActive } from '../environments/edits.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { type LookNeeds, lookAtSavedServer } from './saved-server-look.ts'

/** True when the window went there, false when it can't; nothing when the person has chosen a place meanwhile. */
export type ServerReopened = boolean | 'sign-in' | 'own' | 'cut off' | undefined

/** Opens a server saved by hand without being asked to: only where its page opens ready, and without any dialog. */
export function createServerReopening({
  places,
  mainWindow,
  personChose,
  ...look
}: LookNeeds & {
  readonly places: SavedPlaces
  readonly mainWindow: Pick<MainWindow, 'current' | 'create' | 'navigate'>
  readonly personChose: () => boolean
}) {
  const saved = (id: string) => handSaved(places).find((entry) => entry.id === id)

  return async (id: string): Promise<ServerReopened> => {
    const asked = saved(id)
    if (!asked) return false
    const found = await lookAtSavedServer(asked, look)
    if (personChose()) return undefined
    // It can have been removed during the look.
    const entry = saved(id)
    if (found === 'gone' || found === 'untrusted' || !entry) return false
    if (found !== 'in') {
      if (places.current().activeId === id) places.stayHere()
      return found
    }

    places.persistEnvironments(withActive(places.current(), id))
    if (!mainWindow.current()) mainWindow.create({ deferNavigation: true })
    return mainWindow.navigate(entry.origin)
  }
}

/**
 * Takes the window back to the server of the person's own on which this computer's bots live. It opens also where its
 * page asks for a sign-in: there is nothing else to show.
 */
export const createWayBack =
  ({
    places,
    mainWindow,
    remember,
    ...look
  }: Pick<LookNeeds, 'fetch' | 'isStranger' | 'tunnelReady'> & {
    readonly places: SavedPlaces
    readonly mainWindow: Pick<MainWindow, 'navigate'>
    readonly remember: (place: undefined) => void
  }) =>
  async ({ origin }: { readonly origin: string | undefined }, signal: AbortSignal): Promise<boolean | 'untrusted'> => {
    const saved = () => handSaved(places).find((entry) => entry.origin === origin)
    const entry = saved()
    if (!entry) return false
    const found = await lookAtSavedServer(entry, { ...look, ownEnvironmentId: async () => undefined })
    if (found === 'gone' || found === 'cut off' || signal.aborted || saved()?.id !== entry.id) return false
    if (found === 'untrusted') return found
    remember(undefined)
    places.persistEnvironments(withActive(places.current(), entry.id))
    return mainWindow.navigate(entry.origin, { keepingRecovery: true })
  }

const handSaved = (places: SavedPlaces) => places.current().environments.filter(isRemote).filter(isHandSaved)
