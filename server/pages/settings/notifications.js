import { action, choice, fact, group, live, toggle, toldHere } from '../shared/controls.js'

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
        : fact('Hear you', WORDS[pageMic] ?? 'You are asked first', 'Only while you talk to a bot.'),
    ),
    fwb.talkShortcut && group('Talk', undefined, ...(await talk(fwb.talkShortcut))),
  ]
}

async function notes({ status, test, openSettings }) {
  const now = await status()
  const about = 'A note tells you that a bot has something to say.'
  const state = (known) => [fact('Show notifications', NOTES[known] ?? 'Not allowed', about)]
  if (!now || now.state === 'unsupported') return state(now?.state)

  const told = toldHere(() => now)
  async function tryOne() {
    const result = await test({ title: 'Hello!', body: 'This is how your bots tell you something.' })
    told.tell(result)
    const { tested, detail } = result
    if (!TRIED[tested]) throw new Error(`Your system didn’t show it. ${detail ?? ''}`.trim())
    return TRIED[tested]
  }
  return [
    live(told, ({ state: known }) => known, state),
    action('See what one looks like', 'Try one', tryOne),
    now.settings && action('In your system’s settings', 'Open', () => openSettings()),
  ]
}

/** A key that is held while the person speaks to their bot, whatever app they are in. */
async function talk({ state, set }) {
  const { available, enabled, key, keys, taken } = await state()
  if (!available) return [fact('Your bot can’t be called by a key on this computer.')]
  const told = toldHere(() => taken)
  async function change(to) {
    const now = await set(to)
    told.tell(now.taken)
    return now
  }
  return [
    toggle('Talk from any app', {
      about: 'Hold the key, speak, and let go: your bot answers.',
      read: () => enabled,
      change: async (on) => (await change({ enabled: on })).enabled,
    }),
    choice('Key', {
      options: Object.fromEntries(keys.map(({ id, label }) => [id, label])),
      value: key,
      change: async (id) => void (await change({ key: id })),
    }),
    live(
      told,
      (isTaken) => isTaken,
      (isTaken) => [isTaken && fact('Another app has this key', 'Choose another one')],
    ),
  ]
}

/** This system asks once. After a no, only its own settings can allow it. */
const microphone = (fwb, state) =>
  state === 'not-determined'
    ? action('Hear you', 'Allow…', () => fwb.permRequestMic(), { about: inWords(state) })
    : action('Hear you', 'Open the system’s settings', () => fwb.permOpenSettings('mic'), { about: inWords(state) })
