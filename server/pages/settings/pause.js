import { toggle } from '../shared/controls.js'

/** Ends at once whatever bots from elsewhere do on this computer. `how` reads whether it is on, and may tell of changes. */
export const pause = ({ pause, resume }, how) =>
  toggle('Pause', {
    about: 'No bot from elsewhere uses this computer until you go on.',
    change: (on) => (on ? pause() : resume()),
    ...how,
  })
