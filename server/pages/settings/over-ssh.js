import { action, entry, group } from '../shared/controls.js'
import { h, hears, own } from '../shared/elements.js'

/** Why there is no connection. */
export const PROBLEMS = {
  port: 'Another program on this computer is in the way. Close it, then connect again.',
  hostKey: 'Its computer isn’t the one that you met before. If you know why, remove its old key from your known hosts.',
  auth: 'Its computer doesn’t let you in with your SSH keys.',
  resolve: 'Nobody knows its computer by the name in your SSH settings.',
}
export const BUSY = 'Another set-up is still at work there. Try again in a minute.'

/** What goes on at each step. */
const STEPS = {
  connect: 'Connecting…',
  check: 'Looking the computer over…',
  install: 'Installing the server…',
  start: 'Starting it…',
  pair: 'Signing in…',
}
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
  'ssh-resolve': 'Nobody knows a computer by this name.',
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

/** Sets a server up on another computer of the person's. How far it is stands in place of the form meanwhile. */
export function newServerOverSsh({ serverInstall: { hosts, start, cancel, onState }, environments }, changed) {
  async function begin({ target, name, folder, port, sshPort }) {
    const number = (typed) => (typed ? Number(typed) : undefined)
    const { failure } = await start({ target, name, folder, port: number(port), sshPort: number(sshPort) })
    if (failure?.code in REFUSALS) throw new Error(REFUSALS[failure.code])
    return ''
  }
  // Each computer in the person's SSH settings is asked about, which can take a while.
  const suggestions = hosts().then((known) => known.map(({ name }) => name))
  const form = entry(
    'A computer of yours',
    'Set up',
    begin,
    { target: { label: 'Its name in your SSH settings, or its address', suggestions } },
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
  const now = h('span', { role: 'status' })
  const stop = () =>
    action(now, 'Cancel', () => cancel().then(() => ''), { about: 'It goes on when you leave this page.' })
  const ends = {
    idle: () => [form],
    running: () => [stop()],
    failed({ failure }) {
      if (failure.code in REFUSALS) return [form]
      return [form, h('div', { class: 'setting' }, h('output', { class: 'trouble' }, wordsFor(failure)))]
    },
    done({ result: { id, name }, notes }) {
      const about = ['It is set up.', ...notes.flatMap((note) => NOTES[note] ?? [])].join(' ')
      return [action(own(name), 'Open', () => environments.switch(id).then(() => ''), { about }), form]
    },
  }
  let shown = 'idle'
  hears(rows, onState, (view) => {
    const step = Object.keys(STEPS).find((one) => view.steps[one] === 'running')
    now.textContent = DETAILS[view.detail] ?? STEPS[step] ?? ''
    if (view.status === shown) return
    const wasRunning = shown === 'running'
    shown = view.status
    rows.replaceChildren(...ends[shown](view))
    if (!wasRunning) return
    // Whoever began it has waited for this.
    for (const row of rows.children) row.scrollIntoView({ block: 'nearest' })
    if (document.activeElement === document.body) rows.querySelector('button, input').focus()
    if (shown === 'done') changed()
  })
  return group('Set up a server over SSH', 'Set it up once more to mend it, or to bring it up to date.', rows)
}
