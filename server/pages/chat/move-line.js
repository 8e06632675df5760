import { operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'

const WORK = {
  copy: ['Your bots are being copied to My Cloud. Go on as usual.'],
  wait: ['Your bots move to My Cloud once you pause for a moment.'],
  finishing: ['The last changes go to My Cloud. Your bots are back within minutes.'],
  done: ['Your bots live in My Cloud now.'],
  keeping: ['Your bots are on their way back to this computer.'],
  'home-again': ['Your bots are on their way back to this computer.'],
  back: ['Your bots are on this computer again.'],
}
const isOver = ({ phase }) => phase === 'done' || phase === 'back'

/** How the move of all bots to My Cloud stands, for as long as there is something to say. */
export function moveLine({ cloudSendPage: moves }) {
  const element = h('div', { role: 'status' })
  const close = () => moves.dismiss('one-home').then(show)
  const retry = () => moves.moveRetry().then(show)

  function show({ move }) {
    const said = move && WORK[move.phase]
    element.replaceChildren(
      ...(said ? [h('p', {}, ...(reason(move) ?? said))] : []),
      ...(said && isOver(move) ? [operation('Close', close)] : []),
      ...(move?.failing ? [operation('Try again', retry)] : []),
    )
  }
  moves.onNotice(show)
  // Other people's pages are told nothing.
  moves.notice().then(show, () => {})
  return element
}

/** What holds the move up, if anything does. */
function reason({ failing, queued, waitingFor }) {
  if (failing) return [`Your bots can’t move to My Cloud yet: ${failing.error ?? 'it goes on by itself.'}`]
  if (queued) return ['Your bots move to My Cloud after those of ', own(queued.name), '.']
  return waitingFor ? ['Your bots move to My Cloud once ', own(waitingFor), ' is done.'] : undefined
}
