import { facts, group, operation } from '../shared/controls.js'

export default ({ fwb }) => [
  group(
    'Notifications',
    undefined,
    operation('Show one', async () => {
      if ((await Notification.requestPermission()) !== 'granted') throw new Error('They are turned off.')
      const note = new Notification('Zelk', { body: 'The report is ready.' })
      return new Promise((done) => {
        note.onshow = () => done('It shows.')
        note.onerror = () => done('The system shows none.')
      })
    }),
    operation('Count as unread', ({ count }) => fwb.setUnreadCount(Number(count)), {
      count: { label: 'Conversations', type: 'number', value: 3 },
    }),
    fwb.needsYou &&
      operation('Somebody waits for you', () =>
        fwb.needsYou.show({
          count: 1,
          id: 'sample',
          title: 'May I send it?',
          from: 'Zelk',
          summary: 'Zelk waits. This shows while you are in another program.',
          actions: [],
        }),
      ),
  ),
  group(
    'Permissions',
    undefined,
    facts(async () => {
      const { mic, pageMic } = await fwb.permStatus()
      return {
        Notifications: Notification.permission,
        'Microphone, by the system': mic,
        'Microphone, for this page': pageMic,
      }
    }),
    fwb.permRequestMic && operation('Ask for the microphone', () => fwb.permRequestMic()),
    operation('Listen for a moment', async () => {
      const sound = await navigator.mediaDevices.getUserMedia({ audio: true })
      for (const track of sound.getTracks()) track.stop()
      return 'The page can hear you.'
    }),
    fwb.permOpenSettings &&
      operation('Open the system’s settings', ({ pane }) => fwb.permOpenSettings(pane), {
        pane: {
          label: 'Permission',
          options: { mic: 'Microphone', screen: 'Screen', speech: 'Speech', accessibility: 'Accessibility' },
        },
      }),
  ),
]
