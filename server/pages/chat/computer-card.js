import { action, fact } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { ask } from '../shared/server.js'

const NEEDS = {
  folders: ' needs files on your computer',
  terminal: ' wants to run a command on your computer',
  screen: ' wants to use the apps on your computer',
}
const WHY = {
  paused: 'You paused its use by your bots.',
  off: 'Screen control is off there.',
  'terminal-off': 'You haven’t let your bots run commands there.',
  'not-running': 'Screen control isn’t running there.',
  blocked: 'Screen control is blocked there.',
  permissions: 'Its system hasn’t allowed screen control yet.',
  unsupported: 'Its desktop doesn’t let bots use apps. Settings there, “Lending”, say what helps.',
}

/** A bot can't use the person's computer. One tap here turns that on there. */
export function computerCard({ id, need, bot, reason, state, at }) {
  const title = h('span', {}, own(bot), NEEDS[need])
  const inCard = (row) => h('div', { class: 'group computer-ask', role: 'group' }, h('div', { class: 'rows' }, row))
  // A tap would change nothing there.
  if (reason === 'unsupported') return inCard(fact(title, 'Not possible there', WHY[reason]))
  const turnOn = () => ask(`POST ${at}/api/computer-asks/${encodeURIComponent(id)}/turn-on`, {}).then(() => '')
  const about = state === 'failed' ? `That didn’t work. ${WHY[reason] ?? 'You can try again.'}` : WHY[reason]
  const card = action(title, state === 'turning-on' ? 'Turning on…' : 'Turn on', turnOn, { about })
  card.querySelector('button').disabled = state === 'turning-on'
  return inCard(card)
}
