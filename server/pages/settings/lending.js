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
  /** What is lent says at once that it is paused. */
  const shown = (run) => async () => {
    await run()
    lent.tell(await sharing.browsing())
  }
  const switched = { pause: shown(sharing.pause), resume: shown(sharing.resume) }
  return [
    isLent &&
      group(undefined, undefined, pause(switched, { read, onState: (run) => lent.onState((now) => run(now?.paused)) })),
    clouds,
    fwb.localControl && screenControl(fwb),
    ...(fwb.cloudAccount?.files ? sharedFolders(fwb.cloudAccount.files) : []),
    lentServers(fwb, { isLent }),
  ]
}
