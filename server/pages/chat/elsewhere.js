import { operation } from '../shared/controls.js'
import { h, isEqual, own, redraw, unseen } from '../shared/elements.js'
import { oneAtATime } from '../shared/server.js'
import { avatar } from './avatar.js'
import { withFaces } from './faces.js'
import { latest, onHeard } from './heard-there.js'
import { toldApart } from './told-apart.js'
import { unsent } from './unsent.js'

/** Of the places that have no name of the person's own. */
export const NAMES = { computer: 'This computer', cloud: 'My Cloud' }
const SIGNED_OUT = 'You are signed out there.'
/** Why a place can't be used now. */
const TROUBLES = {
  loading: 'Being reached…',
  reconnecting: 'Being reached…',
  waking: 'Waking up…',
  asleep: 'Asleep. It wakes when you open it.',
  offline: 'Can’t be reached',
  signin: SIGNED_OUT,
  'signed-out': SIGNED_OUT,
  outdated: 'Its version is too old for this list',
}

/**
 * Shows the bots of the person's other places, as the desktop knows them. This computer's own page talks to them itself;
 * any other has the window go to where the bot lives.
 */
export function elsewhere({ placesTogether: together, cloudAccount, app }, { drawn, news }) {
  const element = h('div')
  const refresh = oneAtATime(async () => {
    const state = await together.state()
    const colors = await colorsOf(state)
    const focused = element.contains(document.activeElement) && document.activeElement.dataset.opens
    const sections = placesIn(state).map((place) => section(place, colors))
    redraw(element, sections, isEqual)
    if (Boolean(state.notice) !== news.hasChildNodes()) news.replaceChildren(...(state.notice ? notice(state) : []))
    drawn()
    if (focused) element.querySelector(`[data-opens="${focused}"]`)?.focus()
    if (app.ownPage && unsent().some(({ place }) => place)) {
      const within = placesIn(state).filter(({ off, state }) => !off && state === 'ready')
      const { sendWaiting } = await import('./in-place.js')
      sendWaiting(within).catch(() => {})
    }
    if (state.notice && !state.on) await together.noticeShown()
  })
  // Pages of other people's places are told nothing.
  const look = () => refresh().catch(() => {})
  together.onChanged(look)
  onHeard(look)
  addEventListener('focus', look)
  look()
  return element

  /** The person's own colour for each place, as its circle has it. */
  async function colorsOf({ places = [] }) {
    const circles = await Promise.all(places.map(({ key }) => together.placeOnRail(key)))
    return Object.fromEntries(places.map(({ key }, at) => [key, circles[at]?.color ?? undefined]))
  }

  function section({ key, name, state, bots, off }, colors) {
    // Until it has been asked anew, its bots are as they were last, and can be talked to.
    const isKnown = state === 'reconnecting' && bots.length > 0
    const trouble = off ? 'Turned off in this list' : !isKnown && TROUBLES[state]
    const title = name ?? NAMES[key]
    const heading = h('h2', { class: colors[key] && 'colored' }, own(title))
    heading.style.setProperty('--place', colors[key] ?? '')
    const names = toldApart(bots)
    return h(
      'section',
      { 'aria-label': title },
      heading,
      trouble && h('p', { class: 'soft' }, trouble),
      trouble === SIGNED_OUT && h('button', { class: 'quiet', onclick: () => signIn(key) }, 'Sign in'),
      h(
        'ul',
        {},
        withFaces(key, bots).map((bot) => entry(key, bot, names[bot.id])),
      ),
    )
  }

  /** On the place's own page. The desktop opens My Cloud signed in. */
  function signIn(key) {
    return key === 'cloud' ? cloudAccount.connectHome() : together.open('', key)
  }

  function entry(place, row, name) {
    const bot = latest(`${place}:${row.id}`, row)
    const here = `/there/${place}/${bot.id}`
    const words = bot.waiting
      ? 'Waits for you'
      : bot.working
        ? 'Writing…'
        : (bot.preview ?? bot.title ?? (bot.chat === bot.name ? 'New here' : bot.chat) ?? '')
    return h(
      'li',
      {},
      h(
        'button',
        {
          'data-opens': `${place}:${bot.id}`,
          ...(app.ownPage
            ? { 'data-to': here, 'aria-current': here === location.pathname && 'page' }
            : { onclick: () => together.open(bot.id, place) }),
        },
        avatar(bot),
        h('span', { class: 'who' }, h('b', {}, own(name)), h('span', { class: 'soft' }, own(words))),
        bot.unread && h('span', { class: 'marks' }, h('span', { class: 'unread' }, unseen('unread'))),
      ),
    )
  }

  function notice({ profileHome: startsHere }) {
    return [
      h(
        'p',
        {},
        'Your bots here and in My Cloud now stand in one list.',
        startsHere && ' Those here start with the app from now on.',
      ),
      operation('Got it', () => together.noticeDone()),
      operation('Turn off', () => together.set(false, 'notice').then(() => '')),
    ]
  }
}

/** All but the place whose page this is. An older desktop tells of one other place alone. */
export const placesIn = ({ places, other }) =>
  places ? places.filter(({ here }) => !here) : other ? [{ ...other, key: other.home }] : []
