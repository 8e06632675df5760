import { attempt } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { oneAtATime } from '../shared/server.js'
import { circle } from './circles.js'
import { add, place, places } from './sheets.js'

/** The rail's page: a strip of the person's places, and the sheets that need more room than it has. */
const { fwb } = globalThis
const DARK = ['midnight', 'foundry', 'graphite', 'dusk', 'halloween', 'diwali', 'aurora']
/** What the page beside has to open, each with its picture. */
const FOOT = {
  'team-map': ['Where your bots live', 'M8 3v4M4 13V9h8v4M8 7v2'],
  plan: ['Plan', 'M2 4h12v8H2zM2 7h12'],
  about: ['About', 'M8 7v5M8 4v.1'],
}

let state = { places: [], add: {} }
const list = h('ul')
const plus = h(
  'button',
  { title: 'Add a place', 'aria-label': 'Add a place', onclick: () => show('add') },
  icon('M8 3v10M3 8h10'),
)
const foot = h(
  'div',
  { class: 'foot', hidden: true },
  Object.entries(FOOT).map(([action, [name, path]]) =>
    h(
      'button',
      { title: name, 'aria-label': name, 'data-action': action, onclick: () => fwb.rail.act(action) },
      icon(path),
    ),
  ),
)
const strip = h('nav', { class: 'strip', hidden: true, 'aria-label': 'Your places' }, list, plus, foot)
document.body.append(strip)

function icon(path) {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  svg.setAttribute('viewBox', '0 0 16 16')
  svg.append(document.createElementNS('http://www.w3.org/2000/svg', 'path'))
  svg.firstChild.setAttribute('d', path)
  return svg
}

const read = oneAtATime(async () => {
  state = await fwb.workspaces.places()
  draw()
})

function draw() {
  const focused = list.contains(document.activeElement) && document.activeElement.dataset.id
  const group = (place) => place?.group ?? place?.kind
  list.replaceChildren(
    ...state.places.map((place, at) => {
      const showMenu = ({ currentTarget }) => show('menu', { place, at: currentTarget.getBoundingClientRect().top })
      return h(
        'li',
        { class: at > 0 && group(place) !== group(state.places[at - 1]) && 'apart' },
        circle(place, {
          switching: state.switching,
          onclick: place.opens ? () => open(place).then((why) => why && show('places', { why })) : showMenu,
          oncontextmenu(event) {
            event.preventDefault()
            showMenu(event)
          },
        }),
      )
    }),
  )
  plus.hidden = !Object.values(state.add).includes(true)
  if (focused) list.querySelector(`[data-id="${CSS.escape(focused)}"]`)?.focus()
}

/** Why a place of another account stays closed. */
const NOT_OPENED = {
  moving: 'Your bots are moving right now. Change accounts once they have arrived.',
  gone: 'Its account is no longer signed in here.',
}
/** The place is marked before the desktop has said a word. Answers why it didn't open. */
async function open({ id, signIn, email }) {
  if (signIn) return show('places', { email })
  const opened = attempt(fwb.workspaces.open(id))
  state = { ...state, switching: { id } }
  draw()
  // An open sheet stays to say that the place is opening: this page may leave together with it.
  const shown = sheet
  const { value, trouble } = await opened
  const why = trouble ?? NOT_OPENED[value?.outcome]
  if (!why && value?.outcome !== 'sign-in') return shown?.close()
  await read()
  return why ?? show('places', { email: value.email })
}

/** Whether the strip stays beside the page. Otherwise this page comes for its sheets alone. */
const side = {
  kept: fwb.rail.kept,
  async keep(on) {
    const isKept = await fwb.rail.keep(on)
    strip.hidden = !isKept
    return isKept
  },
}
const sheets = { add, menu: place, place, places }
const TITLES = { add: () => 'Add a place', places: () => 'Your places', place: ({ place }) => own(place.name) }
/** The one that is open. */
let sheet

/** `from` is the sheet to which this one leads back. */
async function show(kind, given = {}) {
  const { from } = given
  const close = () => dialog.close()
  // The places may have changed by what was done here.
  const back = () => (from ? read().then(() => show(from)) : close())
  const title = TITLES[kind]?.(given)
  const dialog = h('dialog', {
    class: kind === 'menu' ? 'menu' : 'sheet',
    closedby: 'any',
    'aria-label': title?.textContent ?? title,
    onclose() {
      dialog.remove()
      if (kind === 'add') fwb.cloudAdd.sheet(false)
      if (sheet !== dialog) return
      sheet = undefined
      fwb.rail.expand(false)
      fwb.accounts.sheetClosed()
    },
  })
  sheet = dialog
  const content = await sheets[kind]({ ...given, state, open, close, back, side, show })
  if (sheet !== dialog) return
  const end = h('button', { class: 'quiet', onclick: back }, from ? 'Back' : 'Close')
  dialog.append(
    title ? h('header', {}, h('h2', {}, title), end) : h('h2', {}, own(given.place.name)),
    ...[content].flat().filter(Boolean),
  )
  if (given.at) dialog.style.setProperty('--at', `${Math.max(0, Math.min(given.at, innerHeight - 260))}px`)
  const before = document.querySelector('dialog')
  before?.close()
  // What is unfolded there would fold what is here.
  before?.remove()
  document.body.append(dialog)
  dialog.showModal()
  // The place on screen has the keyboard, which scrolls there while there is next to no room.
  dialog.scrollTo(0, 0)
  if (kind === 'add') dialog.querySelector('input')?.focus()
  fwb.rail.expand(true)
  if (kind === 'add') fwb.cloudAdd.sheet(true)
}

/** A press this soon after the window came to the front is what brought it there. */
const FRONT_MS = 300
let cameAt = Number.NEGATIVE_INFINITY
addEventListener('focus', ({ timeStamp }) => {
  cameAt = timeStamp
})
// Whoever was away for the code in their mail, or for a link, comes back to what they were filling in.
addEventListener(
  'pointerdown',
  ({ timeStamp }) => {
    if (sheet) sheet.closedBy = timeStamp - cameAt < FRONT_MS ? 'closerequest' : 'any'
  },
  true,
)

/** The desktop draws this page as large as the others, but keeps its root, and so the strip, at one size. */
function enlargeSheets() {
  const { style, currentCSSZoom = 1 } = document.documentElement
  style.setProperty('--larger', 1 / currentCSSZoom)
}
addEventListener('resize', enlargeSheets)
enlargeSheets()

const showIfAsked = async () => (await fwb.accounts.sheetPending()) && show('places')

let painted = []
fwb.rail.onLook(({ skin, paint }) => {
  const { style } = document.documentElement
  for (const name of painted) style.removeProperty(name)
  painted = Object.keys(paint)
  for (const name of painted) style.setProperty(name, paint[name])
  style.colorScheme = paint['--code-color-scheme'] ?? (DARK.includes(skin) ? 'dark' : 'light')
})
fwb.rail.onFramed((framed) => {
  strip.dataset.framed = framed
})
// A page that hasn't said so can't open them.
fwb.rail.onUnread((news) => {
  foot.hidden = news === null
})
// The keyboard is the page's beside now, and only one thing seems to have it.
addEventListener('blur', () => sheet ?? document.activeElement.blur())
fwb.workspaces.onChanged(read)
fwb.accounts.onOpenSheet(showIfAsked)
strip.hidden = !(await side.kept())
await read()
await showIfAsked()
