import { operation } from '../shared/controls.js'
import { h, own, redraw } from '../shared/elements.js'
import { ask, oneAtATime } from '../shared/server.js'

/** How some of the bots are on their way, for as long as there is something to say: to My Cloud, or from there to a team. */
export function someMoveLine({ cloudSendPage: moves }) {
  const element = h('div', { class: 'single', role: 'status' })
  function show({ botMove, teamMove }) {
    const line = botMove ?? teamMove
    const retry = () => (botMove ? moves.botMoveRetry() : moves.teamRetry()).then(read)
    const callOff = () => moves.botMoveCancel().then(isCalledOff).then(read)
    const close = () => moves.dismiss(botMove ? 'bot-move' : 'team-move').then(show)
    redraw(element, [
      ...(line ? [h('p', {}, ...inWords(line))] : []),
      ...(line?.phase === 'failed' ? [operation('Try again', retry)] : []),
      ...(line?.cancel ? [operation('Call it off', callOff)] : []),
      ...(line && line.phase !== 'moving' ? [operation('Close', close)] : []),
    ])
  }
  const read = () => moves.notice().then(show, () => {}) // Other people's pages are told nothing.
  moves.onNotice(show)
  read()
  return element
}

/** `stopped`: it isn't tried again by itself. */
function inWords({ bot, bots = 1, team, phase, waits = '', error = '', stopped }) {
  const many = [`${bots} bots`, 'are', 'live', 'haven’t']
  const [who, are, live, havent] = bots > 1 ? many : [own(bot.name), 'is', 'lives', 'hasn’t']
  const there = own(team.name)
  if (phase === 'done') return [who, ` ${live} in `, there, ' now.']
  if (phase === 'moving') return [who, ` ${are} moving to `, there, `. ${waits}`]
  if (stopped) return [who, ' can’t move to ', there, `. ${error}`]
  return [who, ` ${havent} moved to `, there, ` yet. ${error} The app tries again by itself.`]
}

/** The same for each bot that moves alone between this computer and another place of the person's. */
export function placeMoveLine({ placeMove }) {
  const element = h('div', { class: 'single', role: 'status' })
  const read = oneAtATime(async () => {
    const { moves } = await placeMove.state()
    const { bots } = moves.some(isBack) ? await ask('GET /api/bots') : { bots: [] }
    // One that came back may have gone elsewhere since.
    const away = new Set(bots.filter(({ movedTo }) => movedTo).map(({ id }) => id))
    redraw(element, moves.filter((move) => !isBack(move) || !away.has(move.bot.id)).flatMap(aboutOne))
  })
  function aboutOne(move) {
    const { id } = move.bot
    const isStuck = move.state === 'refused' || move.state === 'failed'
    const all = [
      h('p', {}, ...stands(move)),
      ...(isStuck ? [operation('Try again', () => placeMove.retry().then(read))] : []),
      ...(move.cancel ? [operation('Call it off', () => placeMove.cancel(id).then(isCalledOff).then(read))] : []),
      ...(move.state === 'done' ? [operation('Close', () => placeMove.seen(id).then(read))] : []),
    ]
    for (const one of all) one.dataset.of = id
    return all
  }
  placeMove.onChanged(read)
  read()
  return element
}

function isCalledOff({ cancelled }) {
  if (!cancelled) throw new Error('It has all but arrived, and can’t turn back any more.')
}

const isBack = ({ state, to }) => state === 'done' && to.key === 'computer'

function stands({ bot, to, state, progress, error, offHere }) {
  const name = own(bot.name)
  const comesHere = to.key === 'computer'
  if (error) return [error]
  if (state === 'cancelling') return [name, ' stays where it is. Its move is being called off.']
  if (state === 'done')
    return comesHere
      ? [name, ' is back on this computer.', ...staysOff(offHere)]
      : [name, ' lives in ', own(to.name), ' now.']
  const percent = progress?.total ? `: ${Math.floor((100 * progress.done) / progress.total)} %` : ''
  return [name, ' is moving to ', comesHere ? 'this computer' : own(to.name), `${percent}.`]
}

/** What only the other place could be reached by. */
function staysOff({ webhooks = [], tools = [] } = {}) {
  const names = [...webhooks, ...tools]
  return names.length ? [' Switched off here: ', own(names.join(', ')), '.'] : []
}
