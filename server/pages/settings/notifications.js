import { action, fact, group } from '../shared/controls.js'

const WORDS = { granted: 'Allowed', allowed: 'Allowed', 'not-determined': 'Not asked yet', default: 'Not asked yet' }
const inWords = (state) => WORDS[state] ?? 'Not allowed'

/** What the app may do on this computer. */
export default async ({ fwb }) => {
  const { mic, pageMic } = await fwb.permStatus()
  return [
    group(
      undefined,
      undefined,
      fact('Show notifications', inWords(Notification.permission), 'A note tells you that a bot has something to say.'),
      fwb.platform === 'darwin' && mic !== 'granted'
        ? microphone(fwb, mic)
        : fact('Hear you', inWords(pageMic), 'Only while you talk to a bot.'),
    ),
  ]
}

/** This system asks once. After a no, only its own settings can allow it. */
const microphone = (fwb, state) =>
  state === 'not-determined'
    ? action('Hear you', 'Allow…', () => fwb.permRequestMic(), { about: inWords(state) })
    : action('Hear you', 'Open the system’s settings', () => fwb.permOpenSettings('mic'), { about: inWords(state) })
