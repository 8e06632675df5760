import { h } from '../shared/elements.js'
import { oneAtATime } from '../shared/server.js'
import { circle } from './circles.js'
import { add, menu, places } from './sheets.js'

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
    ...state.places.map((place, at) =>
      h(
        'li',
        { class: at > 0 && group(place) !== group(state.places[at - 1]) && 'apart' },
        circle(place, {
          switching: state.switching,
          onclick: () => open(place.id),
          oncontextmenu(event) {
            event.preventDefault()
            show('menu', { place, at: event.currentTarget.getBoundingClientRect().top })
          },
        }),
      ),
    ),
  )
  plus.hidden = !Object.values(state.add).includes(true)
  if (focused) list.querySelector(`[data-id="${CSS.escape(focused)}"]`)?.focus()
}

/** The place is marked before the desktop has said a word. */
function open(id) {
  const place = state.places.find((one) => one.id === id)
  if (!place?.opens) return show('menu', { place, at: 0 })
  if (place.signIn) return show('places', { email: place.email })
  const opened = fwb.workspaces.open(id)
  state = { ...state, switching: { id } }
  draw()
  // An open sheet stays to say that the place is opening: this page may leave together with it.
  const shown = sheet
  opened.catch(read).finally(() => shown?.close())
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
const sheets = { add, menu, places }
/** The one that is open. */
let sheet

async function show(kind, given = {}) {
  sheet?.close()
  const close = () => dialog.close()
  const title = { add: 'Add a place', places: 'Your places' }[kind]
  const dialog = h('dialog', {
    class: kind === 'menu' ? 'menu' : 'sheet',
    closedby: 'any',
    'aria-label': title,
    onclose() {
      dialog.remove()
      if (sheet !== dialog) return
      sheet = undefined
      if (kind === 'add') fwb.cloudAdd.sheet(false)
      fwb.rail.expand(false)
      fwb.accounts.sheetClosed()
    },
  })
  sheet = dialog
  const content = await sheets[kind]({ ...given, state, open, close, side, show })
  if (sheet !== dialog) return
  dialog.append(
    ...[title && h('header', {}, h('h2', {}, title), h('button', { class: 'quiet', onclick: close }, 'Close')), content]
      .flat()
      .filter(Boolean),
  )
  if (given.at) dialog.style.setProperty('--at', `${Math.min(given.at, innerHeight - 260)}px`)
  document.body.append(dialog)
  dialog.showModal()
  // The place on screen has the keyboard, which scrolls there while there is next to no room.
  dialog.scrollTo(0, 0)
  if (kind === 'add') dialog.querySelector('input')?.focus()
  fwb.rail.expand(true)
  if (kind === 'add') fwb.cloudAdd.sheet(true)
}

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
