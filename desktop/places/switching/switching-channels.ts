import type { Hub } from '../../../platform/hub.ts'
import { LOCAL_ID } from '../../ground/saved-places/environments.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import type { Switching } from './switching.ts'

/** Lets this computer's own page list the places and go to one. */
export function installSwitchingChannels({
  hub,
  guard,
  places,
  localOrigin,
  packaged,
  goTo,
}: {
  hub: Pick<Hub, 'answer'>
  /** This computer's own page, in the main window. */
  guard: Guard
  places: SavedPlaces
  localOrigin: () => string
  packaged: boolean
  goTo: Switching['goTo']
}) {
  const answer = (channel: string, handler: Parameters<Guard>[1]) => hub.answer(channel, guard(channel, handler))

  answer('environments:state', () => {
    const { activeId, environments } = places.current()
    return { localOrigin: localOrigin(), remote: false, packaged, activeId, environments }
  })
  answer('environments:switch', (_, id) => goTo(typeof id === 'string' ? id : LOCAL_ID))
}
