import { cloudBrowsing } from './cloud-browsing.js'
import { lentServers } from './lent-servers.js'
import { screenControl } from './screen-control.js'
import { sharedFolders } from './shared-folders.js'

/** What bots may use of this computer. */
export default ({ fwb }) => [
  ...(fwb.cloudAccount?.files ? sharedFolders(fwb.cloudAccount.files) : []),
  fwb.localControl && screenControl(fwb),
  cloudBrowsing(fwb.computerSharing),
  lentServers(fwb),
]
