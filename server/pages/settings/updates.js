import { action, fact, group, live, toggle } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { many } from '../shared/figures.js'

const HERE = 'here'
const ENGINES = 'engines:'

const chats = (count) => many(count, 'chat')
/** Why something isn't updated, or how its update failed. */
const WHY = {
  unreachable: () => 'It doesn’t answer.',
  'signed-out': () => 'This computer isn’t signed in there. Open it from “Places”, and sign in with a new code.',
  'up-to-date': ({ current }) => (current ? `Up to date: ${current}` : 'Up to date'),
  'admin-only': () => 'Only whoever looks after it can update it.',
  'by-hand': ({ command }) => (command ? `Update it there: ${command}` : 'It is updated by hand, on its own computer.'),
  held: () => 'Its updates are on hold there.',
  updating: () => 'It is updating already.',
  'too-soon': () => 'It takes no new update yet. Try again later.',
  run: ({ status: { current, run } }) => {
    if (run.outcome === 'rollback-failed') return 'The update didn’t work, nor did the way back. Look at its computer.'
    const why =
      run.reason === 'no-room' ? 'There is too little room on its disk for the update' : 'The update didn’t work'
    return `${why}, and it went on with ${current}.`
  },
  mismatch: ({ version }) => `It came back with another version${version ? `: ${version}` : ''}.`,
  'not-back': () => 'It doesn’t answer any more. Look at its computer.',
  download: () => 'The update couldn’t be downloaded.',
  install: () => 'The update couldn’t be installed.',
  engine: ({ engine, reason }) => `${engine} couldn’t be updated${reason ? `: ${reason}` : ''}.`,
  chats: () => 'Not updated: a chat may still have been running there.',
  'no-hold': () =>
    'Not updated: a new chat could start meanwhile, and would be cut off. Try again to update it anyway.',
  engines: () => 'Not updated: its coding engines come first.',
  failed: () => 'That didn’t work.',
}
const PHASE = {
  waiting: () => 'Waits for the servers',
  turns: ({ turns }) => `Waits for ${chats(turns)}`,
  'engines-waiting': ({ turns }) => (turns ? `Waits for ${chats(turns)}` : 'Waits until nobody uses them'),
  updating: ({ latest }) => (latest ? `Updates to ${latest}` : 'Updates'),
  restarting: () => 'Starts again',
  done: ({ version }) => (version ? `Done: ${version}` : 'Done'),
  'handed-off': () => 'Paste the copied command into a terminal. “About” has it, too.',
  failed: ({ failure }) => (WHY[failure?.why] ?? WHY.failed)(failure ?? {}),
}

/** All servers, the coding engines on each computer and this app, up to date in one go. */
export default async ({ fwb: { updateAll, environments } }) => {
  const { environments: saved } = await environments.state()
  const names = new Map(saved.map(({ id, name }) => [id, name]))
  const found = h('div', { class: 'live' })
  const nameOf = (key) => {
    if (key === 'app') return 'This app'
    if (!key.startsWith(ENGINES)) return names.get(key) ?? 'A server'
    const id = key.slice(ENGINES.length)
    return `Coding engines on ${id === HERE ? 'this computer' : (names.get(id) ?? 'a server')}`
  }

  async function look() {
    const { servers, here, app } = await updateAll.survey(true)
    const wanted = new Set()
    const tick = (key, about) => {
      wanted.add(key)
      const change = (on) => void (on ? wanted.add(key) : wanted.delete(key))
      return toggle(nameOf(key), { about, read: () => true, change })
    }
    const serverRow = ({ id, plan }) => {
      if (!plan.updates) return fact(nameOf(id), '', WHY[plan.why](plan))
      const running = plan.activeTurns > 0 && `. It waits for ${chats(plan.activeTurns)}.`
      return tick(id, `From ${plan.current} to ${plan.latest}${running || ''}`)
    }
    const engineRows = [{ id: HERE, engines: here }, ...servers]
      .filter(({ engines }) => engines.length > 0)
      .map(({ id, engines }) => tick(ENGINES + id, engines.map(({ name, latest }) => `${name} ${latest}`).join(', ')))
    const rows = [...servers.map(serverRow), ...engineRows, app && tick('app', app.version ?? undefined)].filter(
      Boolean,
    )
    async function start() {
      const keys = [...wanted]
      const machines = keys.filter((key) => key.startsWith(ENGINES)).map((key) => key.slice(ENGINES.length))
      await updateAll.start(keys, wanted.has('app'), machines)
      found.replaceChildren()
      return ''
    }
    const ALL = 'All that is on'
    // What is under way takes nothing more along.
    const begin = (running) => [
      running
        ? fact(ALL, '', 'You can update it once what goes on below has ended.')
        : action(ALL, 'Update', start, { main: true }),
    ]
    if (wanted.size > 0) rows.push(live(updateAll, ({ running }) => running, begin))
    found.replaceChildren(...(rows.length > 0 ? [group('Found', undefined, ...rows)] : []))
    return wanted.size > 0 ? '' : 'There is nothing to update.'
  }

  const row = ([key, state]) => {
    const words = PHASE[state.phase](state)
    return state.phase === 'failed'
      ? action(nameOf(key), 'Try again', () => updateAll.retry(key).then(() => ''), { about: words })
      : fact(nameOf(key), words)
  }
  return [
    group(
      undefined,
      'Your servers, the coding engines on each computer and this app. No chat that runs is cut off.',
      action('What is new', 'Look for updates', look),
    ),
    found,
    live(
      updateAll,
      ({ rows }) => Object.entries(rows),
      (rows) => [rows.length > 0 && group('How it goes', undefined, ...rows.map(row))],
    ),
  ]
}
