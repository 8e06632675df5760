import { action, choice, fact, group, live, looked, toggle } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { dateAndTime } from '../shared/figures.js'
import { isOwn } from './own-places.js'
import { pause } from './pause.js'

const ACTIONS = {
  list_files: 'Looked into',
  read_file: 'Read',
  write_file: 'Wrote',
  edit_file: 'Changed',
  append_file: 'Added to',
  delete_file: 'Deleted',
  run_command: 'Ran',
  computer_tools: 'Looked what it can do on the screen',
  computer_call: 'Used the screen:',
  invalid: 'Asked for something unreadable',
}
/** Whoever takes something away is asked about what remains, and easily says no. */
const UNCHANGED = 'All is as it was. “Allow access” was about what remains.'
/** Why it ended by itself. */
const ENDED = {
  'not-own': 'Others sign in there now, too.',
  'machine-changed': 'Another server answers at its address now.',
}
function standOf({ enabled, connected, paused, problem, error }) {
  if (!enabled) return ENDED[problem] && ['Ended', ENDED[problem]]
  if (connected || paused) return undefined
  return error ? ['Not now', error] : ['Not yet', 'That server hasn’t taken this computer yet.']
}
const line = ({ at, action: what, detail, ok }) =>
  `${dateAndTime(at)}: ${ACTIONS[what] ?? 'Asked for'} ${detail}${ok ? '' : ' (didn’t work)'}`

/** The person's own servers, each with what its bots may use here. One that doesn't answer holds up no other section. */
export function lentServers(fwb, { isLent }) {
  const area = h('div')
  groups(fwb, isLent).then(
    (all) => {
      area.append(...all)
      // Its own page led here.
      const meant = all.find(({ id }) => id && location.pathname.endsWith(`/${id}`))
      meant?.scrollIntoView()
      meant?.querySelector('input').focus({ preventScroll: true })
    },
    () => area.append(h('p', { class: 'trouble', role: 'alert' }, 'Your own servers can’t be shown now.')),
  )
  return area
}

async function groups({ computerSharing: sharing, environments }, isLent) {
  const [servers, { environments: places }] = await Promise.all([sharing.servers(), environments.state()])
  const [first] = servers
  const isSaved = places.some((place) => place.origin && isOwn(place))
  const all = first
    ? pause(sharing, { read: () => first.paused })
    : fact('Now', 'None yet', isSaved && 'One that doesn’t answer now isn’t listed.')
  const lent = servers.map(({ id }) => lentServer(sharing, find(places, id)))
  return [
    // Once My Cloud uses this computer, too, the pause stands above.
    ...(first && isLent ? [] : [group('Your own servers', 'One that is yours alone can use this computer, too.', all)]),
    ...(await Promise.all(lent)),
  ]
}
const find = (places, id) => places.find((place) => place.id === id)

async function lentServer(sharing, { id, name, origin }) {
  let now = await sharing.state(id)
  const details = h('div', { class: 'live' })
  const folders = h('div', { class: 'live' })
  const drawFolders = () => folders.replaceChildren(...now.folders.map(folderRow))
  function draw() {
    details.replaceChildren(...(now.enabled ? rows() : []))
    drawFolders()
  }

  let saved = Promise.resolve()
  /**
   * The app asks in a box of its own before it lends anything. Without a yes, all stays as it is. Each change waits for the
   * one before, or it would take that back. `isLess`: it takes something away.
   */
  function save(change, { isLess = false } = {}) {
    const saving = saved.then(async () => {
      now = await sharing.state(id)
      const { enabled, folders, terminal, computer } = now
      // Stopped meanwhile.
      if (!enabled) return now
      const next = { folders, terminal, computer, ...change(now) }
      if (!next.folders.length && !next.terminal && !next.computer)
        throw new Error('It has nothing else here. “May use this computer” turns all of it off.')
      const changed = await sharing.save(id, next)
      if (!changed && isLess) throw new Error(UNCHANGED)
      now = changed ?? now
      return now
    })
    saved = saving.catch(() => {})
    return saving
  }
  const part = (title, what, about) =>
    toggle(title, {
      about,
      read: () => now[what],
      change: async (on) => (await save(() => ({ [what]: on }), { isLess: !on }))[what],
    })

  const folderRow = (folder) =>
    choice(folder.name, {
      about: folder.path,
      options: { read: 'Read only', write: 'Read and change', none: 'Not shared' },
      value: folder.write ? 'write' : 'read',
      async change(how) {
        const changed = how === 'none' ? [] : [{ ...folder, write: how === 'write' }]
        const change = ({ folders }) => ({ folders: folders.flatMap((one) => (one.id === folder.id ? changed : one)) })
        await save(change, { isLess: how !== 'write' })
        drawFolders()
      },
    })
  async function share() {
    const folder = await sharing.chooseFolder()
    if (folder) await save(({ folders }) => ({ folders: [...folders, folder] }))
    drawFolders()
  }

  const rows = () => [
    part('Its bots may use apps and screen', 'computer', 'As long as “Apps and screen” above is on.'),
    part('Its bots may run commands', 'terminal', 'They can then do all that you can do here.'),
    folders,
    action('A folder', 'Share…', share),
    action('What it did here', 'Show', async () => {
      const done = await sharing.activity(id)
      return done.map(line).join('\n') || 'Nothing yet'
    }),
  ]
  // It ends by itself once others sign in there.
  const state = looked(
    () => sharing.state(id),
    () => waits,
  )
  const waits = live(state, standOf, (stands) => [stands && fact('Now', ...stands)])
  const use = toggle('May use this computer', {
    about: new URL(origin).host,
    read: () => now.enabled,
    onState: (run) =>
      state.onState((found) => {
        run(found.enabled)
        if (found.enabled === now.enabled) return
        now = found
        draw()
      }),
    async change(on) {
      now = (await (on ? sharing.allow(id) : sharing.revoke(id))) ?? now
      draw()
      return now.enabled
    },
  })
  draw()
  return Object.assign(group(name, undefined, use, waits, details), { id })
}
