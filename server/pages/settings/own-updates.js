import { action, fact, live, toggle } from '../shared/controls.js'

/** Why there is no update, by the desktop's name for it. */
const TROUBLE = {
  tls: 'It couldn’t check: nobody vouches for the server that answered. Look at this computer’s clock, its VPN and its proxy.',
  integrity: 'What came isn’t what the makers released, so it wasn’t installed. Check again later.',
  disk: 'The disk is full. Make some room on it, then check again.',
  permission:
    'The app can’t put a new version where its own file lies. Move that file into a folder of yours, such as your home folder, and start it there.',
  busy: 'Another program uses the app’s file. Close it, then check again.',
  feed: 'It couldn’t check: there is no list of versions just now. Try again later.',
  network: 'It couldn’t check: nobody answers. Look at your connection, then check again.',
}
const END_IT = 'That takes longer than it should. Close the app, and open it again.'

/** The app's own updates: how they stand, and whether they come by themselves. */
export function ownUpdates({ onState, check, install, setAutomatic }) {
  /** What comes of it stands in the row. */
  let isAsked = false
  const look = (name, more) =>
    action(
      name,
      'Check now',
      async () => {
        isAsked = true
        await check()
        return ''
      },
      more,
    )
  const rows = {
    idle: ({ isNewest }) => look('Newer versions', { about: isNewest && 'You have the newest one.' }),
    downloading: ({ version, percent }) => fact(`Version ${version}`, percent ? `Downloads: ${percent}%` : 'Downloads'),
    preparing: ({ version }) => fact(`Version ${version}`, 'Is being prepared'),
    downloaded: ({ version }) =>
      action(`Version ${version} is ready`, 'Restart to update', () => install().then(() => ''), {
        about: 'The app closes for a moment and opens again.',
        main: true,
      }),
    installing: ({ version, messageCode }) =>
      fact(`Version ${version}`, 'Is being installed', messageCode === 'slowRestart' && END_IT),
    error: ({ messageCode, retryable }) =>
      retryable === false
        ? fact('Newer versions', 'Not now', END_IT)
        : look('Newer versions', { trouble: TROUBLE[messageCode] ?? 'The update didn’t work. Check again later.' }),
  }
  const comeHere = ({ messageCode }) => messageCode !== 'unavailable'
  let automatic
  let shown
  /** A look changes nothing before its end. */
  function read({ status, version, percent, messageCode, retryable }) {
    if (status !== 'checking')
      shown = { status, version, percent, messageCode, retryable, isNewest: status === 'idle' && isAsked }
    return shown ?? { status: 'idle' }
  }

  return [
    live(
      { onState },
      (state) => {
        automatic = state.automatic
        return comeHere(state)
      },
      (come) => [
        come
          ? toggle('Update by itself', {
              about: 'New versions are downloaded as they come out.',
              read: () => automatic,
              change: async (on) => (await setAutomatic(on)).automatic,
            })
          : fact('Newer versions', 'This copy doesn’t update itself'),
      ],
    ),
    live({ onState }, read, (state) => [comeHere(state) && rows[state.status](state)]),
  ]
}
