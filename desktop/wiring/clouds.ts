import { randomUUID } from 'node:crypto'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { homeLook, listedClouds, withCloudHome, withoutOldCloudHome } from '../cloud/clouds/cloud-places.ts'
import { createCloudInPlaces } from '../places/saving/cloud-in-places.ts'
import type { HomePlaces } from '../places/start/home-places.ts'
import { createCloudPlaces } from '../places/switching/cloud-places.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'

/** The person's Clouds among their places. */
export function wireClouds({
  places,
  account,
  homePlaces,
  log,
}: Pick<Ground, 'places' | 'log'> & {
  account: Account
  homePlaces: HomePlaces
}) {
  const list = createCloudInPlaces<NonNullable<CloudAccountState['machine']>, CloudAccountState>({
    places,
    withoutOldCloudHome,
    withCloudHome,
    chosenLook: account.look.chosen,
    listedLook: homeLook,
    followOthers(state) {
      const listed = listedClouds(state, account.look.nameFor)
      if (listed) homePlaces.follow(listed)
    },
    log,
  })
  const { activateCloud, activatePlace } = createCloudPlaces({
    places,
    withCloudHome: (state, origin) =>
      withCloudHome(state, { status: 'ready', origin }, randomUUID, account.look.chosen()),
    checkoutDone: () => account.client()?.checkoutDone(),
    makeId: randomUUID,
  })

  return { list, activateCloud, activatePlace }
}
export type Clouds = ReturnType<typeof wireClouds>
