import { action, entry, fact, group } from '../shared/controls.js'
import { h, hears } from '../shared/elements.js'

const TUNNEL = {
  connecting: 'Connecting…',
  up: 'Connected',
  noServer: 'Its computer is there, but the server doesn’t answer.',
  down: 'Doesn’t answer. The app goes on trying.',
}
/** Why there is no connection. */
const PROBLEMS = {
  port: 'Another program on this computer is in the way. Close it, then connect again.',
  hostKey: 'Its computer isn’t the one that you met before. If you know why, remove its old key from your known hosts.',
  auth: 'Its computer doesn’t let you in with your SSH keys.',
  resolve: 'Nobody knows its computer by the name in your SSH settings.',
}
const BUSY = 'Another set-up is still at work there. Try again in a minute.'

/** The servers that only SSH reaches: how the way there is, and how to take one off its computer. */
export const serversOverSsh = ({ onTunnels, reconnect, uninstall }, servers, again) =>
  group(
    'Over SSH',
    undefined,
    ...servers.flatMap(({ id, name }) => {
      const state = h('span', { role: 'status' })
      hears(state, onTunnels, ({ [id]: { state: now, problem } = { state: 'connecting' } }) => {
        state.textContent = PROBLEMS[problem] ?? TUNNEL[now]
      })
      async function remove({ data }) {
        const { ok, problem } = await uninstall(id, data === 'go')
        if (!ok) throw new Error(problem === 'busy' ? BUSY : (PROBLEMS[problem] ?? 'Its computer doesn’t answer.'))
        again()
        return ''
      }
      const data = { label: 'Its bots and conversations', options: { stay: 'Stay there', go: 'Are deleted for good' } }
      return [
        action(name, 'Connect again', () => reconnect(id).then(() => ''), { about: state }),
        entry(
          `Remove the server there`,
          'Remove',
          remove,
          { data },
          { about: `${name} leaves its computer and this app.` },
        ),
      ]
    }),
  )

const STEPS = {
  connect: 'Connect',
  check: 'Look the computer over',
  install: 'Install the server',
  start: 'Start it',
  pair: 'Sign in',
}
const STATES = { waiting: '', running: 'Now…', done: 'Done', failed: 'Failed' }
/** What the step that runs is at. */
const DETAILS = { node: 'Fetching Node.js…', package: 'Fetching the server…', wait: 'Waiting for its answer…' }
const NOTES = {
  linger: 'It ends when you sign out on that computer.',
  kept: 'It is newer than this app, and stays as it is.',
}

const NO_TARGET = 'Type a name from your SSH settings, or a user at an address, such as ada@192.168.1.20.'
/** What the person typed can’t be. Nothing has begun then. */
const REFUSALS = {
  'target-empty': NO_TARGET,
  'target-user': NO_TARGET,
  'target-host': NO_TARGET,
  options: 'The folder lies below your home folder there, without blanks. Its port is a number from 1024 to 65000.',
}
const FAILURES = {
  'ssh-dropped': 'The line dropped. Set it up again: it goes on from there.',
  'machine-os': 'The server runs on Linux and macOS alone.',
  'machine-arch': 'There is no server for its kind of processor.',
  'machine-musl': 'There is no server for its kind of Linux.',
  'machine-home': 'You have no home folder there.',
  'machine-noexec': 'No program may run from your home folder there.',
  'machine-disk': 'There is too little room: it takes 1 GB.',
  'machine-fetch': 'It needs curl or wget. Install one there first.',
  'machine-tools': 'It needs tar, gzip and sha256sum. Install them there first.',
  'machine-systemd': 'Its system keeps no services running for you.',
  busy: BUSY,
  folder: 'The server can’t go into that folder.',
  download: 'Node.js couldn’t be fetched. Is that computer online?',
  checksum: 'Node.js couldn’t be fetched as its makers published it, so nothing was installed.',
  package: 'The server couldn’t be fetched.',
  newerMissing: 'A newer server was there, and no older one comes in its place.',
  service: 'Its system couldn’t start the server.',
  rolledBack: 'The new version didn’t start. The one before runs again.',
  start: 'The server is installed, but doesn’t answer.',
  tunnel: 'The server runs, but there is no way to it.',
  itself: 'That is this very computer.',
  protected: 'Somebody runs this server who lets you in by a link alone. Connect to it by that.',
}
function wordsFor({ code, detail }) {
  const [, problem] = /^ssh-(.*)/.exec(code) ?? []
  const words = FAILURES[code] ?? (problem ? (PROBLEMS[problem] ?? 'It doesn’t answer.') : 'That didn’t work.')
  // What a program said there; a single word is the app's own.
  return [words, PROBLEMS[detail] ?? (/\s/.test(detail) && detail)].filter(Boolean).join('\n')
}

/** Sets a server up on another computer of the person's. The steps stand in place of the form while they go. */
export async function newServerOverSsh({ hosts, start, cancel, onState }, again) {
  const known = await hosts().catch(() => [])
  async function begin({ target, name, folder, port, sshPort }) {
    const number = (typed) => (typed ? Number(typed) : undefined)
    const { failure } = await start({ target, name, folder, port: number(port), sshPort: number(sshPort) })
    if (failure?.code in REFUSALS) throw new Error(REFUSALS[failure.code])
    return ''
  }
  const form = entry(
    'A computer of yours',
    'Set up',
    begin,
    { target: { label: 'Its name in your SSH settings, or its address', suggestions: known.map(({ name }) => name) } },
    {
      about: 'With Linux or macOS. What else is there stays as it is.',
      more: {
        name: 'What you call it',
        folder: { label: 'Folder there', value: '.marlzelk-server' },
        port: { label: 'Port there', value: '8799', type: 'number' },
        sshPort: { label: 'Port for SSH', placeholder: 'As usual', type: 'number' },
      },
    },
  )

  const rows = h('div', { class: 'live' }, form)
  const states = Object.fromEntries(Object.keys(STEPS).map((step) => [step, h('span')]))
  const steps = Object.entries(STEPS).map(([step, title]) => fact(title, states[step]))
  const stop = action('It goes on when you leave this page.', 'Cancel', () => cancel().then(() => ''))
  const ends = {
    idle: () => [form],
    running: () => [...steps, stop],
    failed({ failure }) {
      if (failure.code in REFUSALS) return [form]
      return [...steps, h('div', { class: 'setting' }, h('output', { class: 'trouble' }, wordsFor(failure))), form]
    },
    done({ result: { name }, notes }) {
      const words = notes.flatMap((note) => NOTES[note] ?? [])
      return [fact(name, 'Set up', words.join(' ')), form]
    },
  }
  let shown = 'idle'
  hears(rows, onState, (view) => {
    for (const [step, state] of Object.entries(view.steps))
      states[step].textContent = (state === 'running' && DETAILS[view.detail]) || STATES[state]
    if (view.status === shown) return
    const wasRunning = shown === 'running'
    shown = view.status
    // It is among the places now, which stand above.
    if (shown === 'done' && wasRunning && rows.isConnected) again()
    else rows.replaceChildren(...ends[shown](view))
  })
  return group('Set up a server over SSH', 'Set it up once more to mend it, or to bring it up to date.', rows)
}
