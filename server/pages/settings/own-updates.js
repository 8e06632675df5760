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
/** Why the system didn't install it, by the key of what it says. */
const NOT_BY_ITSELF = {
  'native.update.installFailed': ({ reason }) => `The system couldn’t install it: ${reason.replace(/[.\s]+$/, '')}.`,
  'native.update.noAdmin': () => 'The system couldn’t ask for your password.',
}
/** It was unpacked where nothing installs its kind of package. */
const FOREIGN = 'native.update.foreignPackage'
const ASKS = 'native.update.installing'
const END_IT = 'That takes longer than it should. Close the app, and open it again.'

/** The app's own updates: how they stand, and whether they come by themselves. */
export function ownUpdates({ onState, check, install, setAutomatic, seen }) {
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
    downloaded: ({ version, installMode, installsByItself }) =>
      installMode === 'handoff'
        ? action(`Version ${version} is ready`, 'Install…', () => install().then(() => ''), {
            about: 'You get a command for the terminal.',
            main: true,
          })
        : action(`Version ${version} is ready`, 'Restart to update', () => install().then(() => ''), {
            about: installsByItself
              ? 'Otherwise it is installed once you are away.'
              : 'The app closes for a moment and opens again.',
            main: true,
          }),
    installing: ({ version, messageCode, messageKey }) =>
      fact(
        `Version ${version}`,
        'Is being installed',
        (messageCode === 'slowRestart' && END_IT) || (messageKey === ASKS && 'Your password may be asked for.'),
      ),
    'handed-off': ({ version, messageKey, messageParams, terminalOpened, command }) =>
      action(`Version ${version}`, 'Copy again', () => install().then(() => ''), {
        about: [
          NOT_BY_ITSELF[messageKey]?.(messageParams) ?? (messageKey && 'The system couldn’t install it by itself.'),
          terminalOpened ? 'Paste this command into the terminal,' : 'Open a terminal, paste this command there,',
          'then start the app again.',
        ]
          .filter(Boolean)
          .join(' '),
        said: command,
      }),
    error: ({ messageCode, messageKey, messageParams, retryable }) => {
      if (retryable === false) return fact('Newer versions', 'Not now', END_IT)
      const trouble =
        messageKey === FOREIGN
          ? `This copy is for another kind of Linux. Get the app as one file instead: ${messageParams.address}`
          : TROUBLE[messageCode]
      return look('Newer versions', { trouble: trouble ?? 'The update didn’t work. Check again later.' })
    },
  }
  const hasMakers = ({ messageCode }) => messageCode !== 'unavailable'
  let automatic
  let shown
  /** A look changes nothing before its end. */
  function read({ automatic: _, releaseNotes, message, updated, ...state }) {
    if (state.status !== 'checking') shown = { ...state, isNewest: state.status === 'idle' && isAsked }
    return shown ?? { status: 'idle' }
  }

  let came
  return [
    live(
      { onState },
      ({ updated }) => {
        if (updated) seen()
        came ??= updated
        return came
      },
      () => [came && fact('Installed while you were away', `Version ${came}`)],
    ),
    live(
      { onState },
      (state) => {
        automatic = state.automatic
        return hasMakers(state)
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
    live({ onState }, read, (state) => [hasMakers(state) && rows[state.status](state)]),
  ]
}
