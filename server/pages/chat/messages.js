import { h, own, unseen } from '../shared/elements.js'
import { picture } from '../shared/picture.js'

const PAUSE_MS = 10 * 60_000
/** A few megabytes of some signs take the engine minutes to draw, and this may be what the page opens with. */
const LONG = 50_000
/** Nobody sends so many with one message, but another place may say so. */
const MOST_PICTURES = 500
/** Texts that the person has had shown whole. They stay so when the conversation is drawn anew. */
const whole = new Set()
const LINK = /(https?:\/\/[^\s<>"]+[^\s<>".,;:!?)\]])/

/** One row of a conversation; the time stands above it where there was a pause before. */
export function message({ kind, role, text, at: said, attachments = [] }, { before, bot, at }) {
  const paused = !before || said - before.at > PAUSE_MS
  const time = said && paused && h('time', { datetime: new Date(said).toISOString() }, moment(said))
  const style = `--room: ${roomFor(text)}px`
  if (kind === 'activity')
    return h('div', { class: 'row', role: 'listitem', style }, time, words(text, { class: 'activity' }))
  return h(
    'div',
    { class: `row ${role}`, role: 'listitem', style },
    time,
    unseen(role === 'user' ? 'You: ' : `${bot}: `),
    words(text),
    attachments
      .slice(0, MOST_PICTURES)
      .map((name) => attached({ src: `${at}/api/attachments/${encodeURIComponent(name)}`, alt: 'A picture' })),
  )
}

/** A click shows it as large as the window. */
function attached(given) {
  function showLarge() {
    const away = { onclick: () => dialog.close(), onclose: () => dialog.remove() }
    const dialog = h('dialog', { class: 'large', 'aria-label': given.alt, ...away }, picture(given))
    document.body.append(dialog)
    dialog.showModal()
  }
  return h('button', { class: 'quiet picture', onclick: showLarge }, picture({ ...given, loading: 'lazy' }))
}

/** About how high it is, so that the engine doesn't take dozens of long ones for a screenful, and draw them all at once. */
const roomFor = (text) => 44 + 22 * Math.floor(Math.min(text.length, LONG) / 60)

/** An answer that is still being written: of a very long one, what came last. */
export const halfWritten = (text) =>
  h('div', { class: 'row bot' }, h('p', { dir: 'auto' }, text.slice(-LONG) || h('span', { class: 'dots' }, '···')))

/** Why a bot doesn't answer yet. It works in one place at a time. */
export const waits = (bot, place) =>
  h(
    'div',
    { class: 'row' },
    h(
      'p',
      { class: 'activity late' },
      own(bot),
      ...(place === 'My Cloud' ? [AT_THE_DOOR] : [' waits for ', own(place), ', where your bots work now.']),
    ),
  )
/** The service lets nobody sign in there more often than ten times in ten minutes. */
const AT_THE_DOOR = [
  ' answers once this app has signed in to My Cloud, where your bots work while it is closed.',
  'After many sign-ins, that takes up to ten minutes.',
  'If it takes longer, sign out in Settings: then they work here alone.',
].join(' ')

/** As much of a text as is drawn at once. */
export const beginning = (text) => text.slice(0, LONG)

/** The person asks for the rest of a very long text. */
function words(text, about = { dir: 'auto' }) {
  const isWhole = text.length <= LONG || whole.has(text)
  const shown = h('p', about, linked(isWhole ? text : beginning(text)))
  if (isWhole) return shown
  const rest = h('button', { class: 'quiet', onclick: showRest }, 'Show the rest')
  return [shown, rest]
  function showRest() {
    whole.add(text)
    shown.replaceChildren(...linked(text))
    rest.remove()
  }
}

const linked = (text) =>
  text
    .split(LINK)
    .map((part, at) => (at % 2 ? h('a', { href: part, target: '_blank', rel: 'noreferrer' }, part) : part))

const today = (at) => new Date(at).toDateString() === new Date().toDateString()
/** Making them takes 10 ms, which a page that opens hasn't got. */
let formats
function moment(at) {
  formats ??= {
    clock: new Intl.DateTimeFormat('en', { hour: 'numeric', minute: '2-digit' }),
    day: new Intl.DateTimeFormat('en', { weekday: 'short', day: 'numeric', month: 'short' }),
  }
  const { clock, day } = formats
  return today(at) ? clock.format(at) : `${day.format(at)}, ${clock.format(at)}`
}
