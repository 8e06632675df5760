import { h, own, unseen } from '../shared/elements.js'
import { avatar } from './avatar.js'
import { toldApart } from './told-apart.js'

const SHOWN_TASKS = 5

/** The rows of the list of bots, with the tasks of the one that is open. */
export function team({ bots, open, allTasks, showAll }) {
  const names = toldApart(bots)
  const entry = (bot) => {
    const chat = bot.tasks.find(({ threadId }) => threadId === bot.threadId)
    const isOpen = bot.id === open?.bot
    return h(
      'li',
      {},
      h(
        'button',
        { 'data-to': `/chats/${bot.id}`, 'aria-current': isOpen && open.thread === bot.threadId && 'page' },
        avatar(bot),
        h('span', { class: 'who' }, h('b', {}, own(names[bot.id])), lastWords(bot)),
        h('span', { class: 'marks' }, chat?.unread && unread()),
      ),
      isOpen && taskList({ bot, open, allTasks, showAll }),
    )
  }
  return bots.map(entry)
}

function lastWords({ busy, title = 'New here', messages: [last] = [], movedTo }) {
  if (movedTo)
    return h('span', { class: 'soft' }, movedTo.state === 'moved' ? 'Lives in ' : 'Moves to ', own(movedTo.team.name))
  return h('span', { class: 'soft' }, busy ? 'Writing…' : own(last?.text ?? title))
}

function taskList({ bot, open, allTasks, showAll }) {
  const tasks = bot.tasks
    .filter(({ threadId, archivedAt }) => threadId !== bot.threadId && !archivedAt)
    .sort((a, b) => b.updatedAt - a.updatedAt)
  const shown = allTasks ? tasks : tasks.slice(0, SHOWN_TASKS)
  const more = tasks.length - shown.length
  const entry = ({ threadId, title, busy, unread: isNew }) =>
    h(
      'li',
      {},
      h(
        'button',
        { 'data-to': `/chats/${bot.id}/${threadId}`, 'aria-current': threadId === open.thread && 'page' },
        h('span', { class: 'who' }, own(title)),
        h('span', { class: 'marks' }, busy && '···', isNew && unread()),
      ),
    )
  return (
    tasks.length > 0 &&
    h(
      'ul',
      { class: 'tasks', 'aria-label': `Tasks of ${bot.name}` },
      shown.map(entry),
      more > 0 && h('li', {}, h('button', { class: 'quiet', onclick: showAll }, `${more} more`)),
    )
  )
}

const unread = () => h('span', { class: 'unread' }, unseen('unread'))
