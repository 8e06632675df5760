import { operation } from '../shared/controls.js'
import { h, own, redraw } from '../shared/elements.js'
import { clock, day } from '../shared/figures.js'
import { closesWithBotsHome } from '../shared/moment.js'

const OFF = 'What they do by themselves is switched off here.'

/** What the app waits for. Coming home takes half a minute in which nobody writes. */
export const ONCE_QUIET = 'once none of them works and you don’t type for half a minute'
/** By then, My Cloud keeps them waiting. */
const LONG_MS = 3 * 60_000
const LATE = 'It takes longer than usual: My Cloud may not answer. The app asks again every few minutes.'

/** What is said of each phase, with the name of the place that the bots move to. */
const WORK = {
  choose: () => ['Choose which of your bots move to My Cloud.'],
  copy: (there) => ['Your bots are being copied to ', there, '. Go on as usual.'],
  wait: (there) => ['Your bots move to ', there, ' once you pause for a moment.'],
  finishing: (there) => ['The last changes go to ', there, '. Your bots are back within minutes.'],
  done: (there) => ['Your bots live in ', there, ' now.'],
  keeping: () => [`Your bots come home ${ONCE_QUIET}. The app then closes and opens again with them.`],
  'home-again': () => ['Your bots are on this computer again. What they did on My Cloud follows.'],
  back: () => ['Your bots are on this computer again.'],
}
/** They can still stay. */
const GO = ['copy', 'wait']
const choose = () => h('button', { class: 'quiet', 'data-to': '/settings/teams' }, 'Choose')
const isOver = ({ phase }) => phase === 'done' || phase === 'back'

/** How the move of all bots to My Cloud stands, for as long as there is something to say. */
export function moveLine({ app, cloudSendPage: moves }) {
  const element = h('div', { role: 'status' })
  const close = () => moves.dismiss('one-home').then(show)
  const retry = () => moves.moveRetry().then(show)
  const keepHere = () => moves.setKeepHere(true).then(read)
  const read = () => moves.notice().then(show, () => {}) // Other people's pages are told nothing.
  let phase
  let late
  let isLate = false

  function becomeLate() {
    isLate = true
    read()
  }

  function show({ move }) {
    if (phase === 'keeping' && move?.phase === 'back') closesWithBotsHome()
    if (phase !== 'keeping' && move?.phase === 'keeping') late = setTimeout(becomeLate, LONG_MS)
    phase = move?.phase
    if (phase !== 'keeping') {
      clearTimeout(late)
      isLate = false
    }
    const there = move?.place === undefined ? 'My Cloud' : own(move.place)
    const said = move && WORK[move.phase]?.(there)
    element.classList.toggle('over', phase === 'done')
    redraw(element, [
      ...(said ? [h('p', {}, ...(reason(move, there) ?? said)), ...leftHere(move)] : []),
      ...(isLate ? [h('p', { class: 'soft' }, LATE)] : []),
      ...(move?.phase === 'choose' ? [choose()] : []),
      ...(said && GO.includes(move.phase)
        ? [operation(app.ownPage ? 'Keep them here' : 'Keep them on this computer', keepHere)]
        : []),
      ...(said && isOver(move) ? [operation('Close', close)] : []),
      ...(move?.failing ? [operation('Try again', retry)] : []),
    ])
  }
  moves.onNotice(show)
  read()
  return element
}

/** Work that holds the move up and has no name. */
const NAMELESS = { bot: 'a bot', room: 'a room', 'sign-in': 'a sign-in' }

/** What holds the move up, or how it ended otherwise. */
function reason(
  { phase, failing, queued, updating, waitingFor, waitingWhat, slow, elsewhere, gone, restored, lost, behind, later },
  there,
) {
  if (failing) return ['Your bots can’t move to ', there, ' yet: ', failing.error ?? 'it goes on by itself.']
  if (queued) return ['Your bots move to ', there, ' after those of ', own(queued.name), '.']
  if (updating) {
    const go = phase === 'keeping' ? 'come home' : 'move'
    return [there, ` is updating. Your bots ${go} by themselves when it’s done.`]
  }
  if (waitingFor !== undefined) {
    const work = waitingFor ? own(waitingFor) : (NAMELESS[waitingWhat] ?? 'what works here')
    return ['Your bots move to ', there, ' once ', work, ' is done.']
  }
  if (slow) return ['Your bots go on to ', there, ` by themselves at ${clock(slow.until)}.`]
  if (elsewhere) {
    const { name, since } = elsewhere
    const asOf = since ? ` Those here are as they were on ${day(since)}.` : ''
    return ['Your bots live on ', own(name), ` now.${asOf} ${OFF}`]
  }
  if (gone) return [there, ` is gone. Your bots are here${restored ? '' : ' as they were when they left'}. ${OFF}`]
  if (lost) return ['Your bots are on this computer again, without what they did on ', there, '.']
  if (later) return ['What My Cloud has made since comes to this computer tomorrow.']
  return behind && ['My Cloud has made things that can’t come to this computer yet.']
}

/** What can't go along, or didn't, what works on this computer alone, and keys that aren't used yet. */
function leftHere({ failing: { error: why, items = [] } = {}, left = [], stayed = [], held = [] }) {
  // What is the matter stands above already.
  const others = items.filter(({ error }) => error !== why)
  const entries = [
    ...[...others, ...left].map(({ label, error }) => [own(label), `: ${error}`]),
    ...stayed.map(({ name, needs }) => [
      own(name),
      `: It works on this computer only${needs ? `, as ${needs} is missing there` : ''}.`,
    ]),
    ...held.map((name) => [own(name), ': This key is used once the credit that came with your Cloud is spent.']),
  ]
  return entries.length ? [h('ul', {}, ...entries.map((entry) => h('li', {}, ...entry)))] : []
}
