import { createCloudLook } from '../cloud/buying/cloud-look.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import { homeLook } from '../cloud/clouds/cloud-places.ts'
import { jsonFile } from '../ground/json-file.ts'
import { serverAt, withEnvironmentLook } from '../places/environments/edits.ts'
import type { Ground } from './ground.ts'

/** The name and colour that the person picks for My Cloud, wherever it is on its way. */
export function wireCloudLook({
  path,
  env,
  places,
  client,
  myCloud,
  t,
}: Pick<Ground, 'path' | 'env' | 'places' | 't'> & {
  client: () => CloudAccountClient | undefined
  myCloud: () => string | undefined
}) {
  const savedCloud = () => serverAt(places.current(), myCloud())
  return createCloudLook({
    file: jsonFile(path(cloudTarget(env).look)),
    accountId: () => client()?.state().account?.id,
    savedCloud,
    changeSaved(look) {
      const { origin } = savedCloud() ?? {}
      if (origin) places.persistEnvironments(withEnvironmentLook(places.current(), origin, look))
    },
    listedName() {
      const state = client()?.state()
      return state && homeLook(state)?.name
    },
    t,
  })
}
