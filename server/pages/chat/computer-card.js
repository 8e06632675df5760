import { action } from '../shared/controls.js'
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
}

/** A bot can't use the person's computer. One tap here turns that on there. */
export function computerCard({ id, need, bot, reason, state, at }) {
  const title = h('span', {}, own(bot), NEEDS[need])
  const turnOn = () => ask(`POST ${at}/api/computer-asks/${encodeURIComponent(id)}/turn-on`, {}).then(() => '')
  const about = state === 'failed' ? 'That didn’t work. You can try again.' : WHY[reason]
  const card = action(title, state === 'turning-on' ? 'Turning on…' : 'Turn on', turnOn, { about })
  card.querySelector('button').disabled = state === 'turning-on'
  return h('div', { class: 'group computer-ask', role: 'group' }, h('div', { class: 'rows' }, card))
}
