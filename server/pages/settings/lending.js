import { screenControl } from './screen-control.js'

/** What bots may use of this computer. */
export default ({ fwb }) => [screenControl(fwb)]
import { sharedFolders } from './shared-folders.js'

/** What bots elsewhere may use of this computer. */
export default ({ fwb }) => [...sharedFolders(fwb.cloudAccount.files)]
