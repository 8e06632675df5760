import { action, fact, group, live } from '../shared/controls.js'

const WORDS = { granted: 'Allowed', allowed: 'Allowed', 'not-determined': 'Not asked yet', default: 'Not asked yet' }
const inWords = (state) => WORDS[state] ?? 'Not allowed'

const NOTES = {
  on: 'On',
  blocked: 'Turned off by your system',
  unasked: 'Not asked yet',
  asking: 'Waiting for your answer',
  unsupported: 'They can’t be shown here',
}
const TRIED = {
  shown: 'Your system has shown it. If you didn’t see it, it may be keeping quiet for now.',
  unknown: 'Your system hasn’t said whether it showed it.',
}

/** What the app may do on this computer. */
export default async ({ fwb }) => {
  const { mic, pageMic } = await fwb.permStatus()
  return [
    group(
      undefined,
      undefined,
      ...(await notes(fwb.desktopNotifications)),
      fwb.platform === 'darwin' && mic !== 'granted'
        ? microphone(fwb, mic)
        : fact('Hear you', inWords(pageMic), 'Only while you talk to a bot.'),
    ),
  ]
}

async function notes({ status, test, openSettings }) {
  const now = await status()
  const about = 'A note tells you that a bot has something to say.'
  const state = (known) => [fact('Show notifications', NOTES[known] ?? 'Not allowed', about)]
  if (!now || now.state === 'unsupported') return state(now?.state)

  let changed
  const onState = (run) => {
    changed = run
    return () => {}
  }
  async function tryOne() {
    const result = await test({ title: 'Hello!', body: 'This is how your bots tell you something.' })
    changed(result)
    const { tested, detail } = result
    if (!TRIED[tested]) throw new Error(`Your system didn’t show it. ${detail ?? ''}`.trim())
    return TRIED[tested]
  }
  return [
    live({ state: () => now, onState }, ({ state: known }) => known, state),
    action('See what one looks like', 'Try one', tryOne),
    now.settings && action('In your system’s settings', 'Open', () => openSettings()),
  ]
}

/** This system asks once. After a no, only its own settings can allow it. */
const microphone = (fwb, state) =>
  state === 'not-determined'
    ? action('Hear you', 'Allow…', () => fwb.permRequestMic(), { about: inWords(state) })
    : action('Hear you', 'Open the system’s settings', () => fwb.permOpenSettings('mic'), { about: inWords(state) })
