import { action, entry, group } from '../shared/controls.js'
import { inWords } from '../shared/in-words.js'
import { ask } from '../shared/server.js'

function operation(label, run, asked) {
  const told = async (given) => inWords(await run(given))
  return asked ? entry('', label, told, asked) : action(label, 'Do it', told)
}

/** For whoever works on the app: what pages can ask of the desktop, each with the answer as it came. */
export default ({ fwb }) => [
  group(
    'Any call',
    'As in a script: environments.state, with its arguments as a list.',
    operation('Call', ({ name, given }) => called(fwb, name, given), {
      name: { label: 'fwb.', value: 'app.version' },
      given: { label: 'Arguments', value: '[]' },
    }),
  ),
  group(
    'Notes and the window',
    undefined,
    operation('Show a note', async () => {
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
    operation('Listen for a moment', async () => {
      const sound = await navigator.mediaDevices.getUserMedia({ audio: true })
      for (const track of sound.getTracks()) track.stop()
      return 'The page can hear you.'
    }),
    operation('Maximise or restore', () => fwb.windowControls.toggleMaximize()),
    operation('Minimise', () => fwb.windowControls.minimize()),
  ),
  fwb.pickFolder &&
    group(
      'Files',
      undefined,
      operation('Choose a folder…', () => fwb.pickFolder()),
      operation('Choose a skill’s folder…', () => fwb.pickSkillFolder()),
      operation('Where does it lie?', ({ file }) => fwb.getPathForFile(file), {
        file: { label: 'File', type: 'file' },
      }),
      operation('Open folder', ({ path }) => fwb.openFolder(path), { path: 'Path' }),
      operation('Show in folder', ({ path }) => fwb.revealInFolder(path), { path: 'Path' }),
      operation('Save a copy…', ({ path }) => fwb.saveFile(path), { path: 'Path' }),
      operation('New folder as a place', ({ name }) => fwb.environments.create(name), { name: 'Name' }),
    ),
  group(
    'Links and texts',
    undefined,
    operation('Open', ({ link }) => fwb.openExternal(link), { link: { label: 'Link', value: 'https://example.com' } }),
    operation('Open in the browser', ({ source }) => fwb.openHtmlInBrowser(source, 'page.html'), {
      source: { label: 'HTML', value: '<h1>Hello</h1>' },
    }),
    operation('Copy', ({ text }) => fwb.copyText(text), { text: { label: 'Text', value: 'Hello' } }),
  ),
  group(
    'The server',
    'Codes for signing in are in world/hosted/mail.log of the world’s folder.',
    operation('Who is it?', () => ask('GET /.well-known/marlzelk/environment')),
    operation('How is it?', () => ask('GET /api/health')),
    operation('Make a code', async () => {
      const { code } = await ask('POST /api/auth/pairing', {})
      return `${code}\n${location.origin}/pair#code=${code}`
    }),
    operation('A page of an older release', () => location.assign('/old')),
  ),
]

function called(fwb, name, given) {
  const names = name.split('.')
  const last = names.pop()
  const owner = names.reduce((one, part) => one[part], fwb)
  return typeof owner[last] === 'function' ? owner[last](...JSON.parse(given)) : owner[last]
}
