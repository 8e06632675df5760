import { screenControl } from './screen-control.js'

/** What bots may use of this computer. */
export default ({ fwb }) => [screenControl(fwb)]
