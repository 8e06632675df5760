import { action, fact, group } from '../shared/controls.js'
import { ask } from '../shared/server.js'
import { filesOfComputer } from './files-of-computer.js'
import { placeColor, toOthers } from './this-place.js'
import { useOfComputer } from './use-of-computer.js'

/** What the app says when this page asks for its update. */
const UPDATE = {
  installing: 'It closes for a moment.',
  later: 'It is ready. “About” on this computer’s own page installs it whenever you like.',
  downloading: 'A new version is on its way. Ask again in a few minutes.',
  failed: 'That didn’t work. The app’s own Settings say why.',
  current: 'It is up to date.',
  unavailable: 'This app doesn’t update itself.',
}

/** A place that others reach too: a server or a Cloud. */
export default async ({ fwb, place, byAccount }) => [
  group(undefined, undefined, fact('Name', place.label), fact('Address', location.host), fwb && toOthers(fwb)),
  fwb && (await placeColor(fwb)),
  place.owner && fwb?.lendComputer && (await useOfComputer(fwb)),
  fwb?.lentFiles && filesOfComputer(fwb.lentFiles),
  place.owner &&
    group(
      'Let somebody in',
      undefined,
      action(
        'Make a code',
        'Make one',
        async () => {
          const { code } = await ask('POST /api/auth/pairing', {})
          return `${code}\nOr by this link: ${location.origin}/pair#code=${code}`
        },
        { about: 'It signs in one device, such as your phone, once, within ten minutes.' },
      ),
    ),
  // The app's own page says more, under "About".
  fwb?.appUpdate &&
    !fwb.updater &&
    group(
      undefined,
      undefined,
      action('The app on this computer', 'Look for an update', async () => UPDATE[await fwb.appUpdate.request()]),
    ),
  group(
    undefined,
    undefined,
    // The app would sign in again at once.
    byAccount
      ? fact('Your account signs you in here', '', '“Account” signs you out of all your Clouds.')
      : action('Sign out of this place', 'Sign out', async () => {
          await ask('POST /api/auth/logout', {})
          location.replace('/pair')
        }),
  ),
]
