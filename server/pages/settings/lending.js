import { group, looked } from '../shared/controls.js'
import { lentServers } from './lent-servers.js'
import { lentToClouds } from './lent-to-clouds.js'
import { pause } from './pause.js'
import { screenControl } from './screen-control.js'
import { sharedFolders } from './shared-folders.js'

/** What bots may use of this computer. */
export default async ({ fwb }) => {
  const { computerSharing: sharing } = fwb
  // The tray pauses it, and a sign-out ends it.
  const lent = looked(sharing.browsing, () => clouds)
  const clouds = lentToClouds(fwb, lent)
  const isLent = Boolean(await sharing.browsing())
  const read = async () => (await sharing.browsing())?.paused
  return [
    isLent &&
      group(undefined, undefined, pause(sharing, { read, onState: (run) => lent.onState((now) => run(now?.paused)) })),
    clouds,
    fwb.localControl && screenControl(fwb),
    ...(fwb.cloudAccount?.files ? sharedFolders(fwb.cloudAccount.files) : []),
    lentServers(fwb, { isLent }),
  ]
}
