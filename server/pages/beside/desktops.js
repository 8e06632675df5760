import { attempt } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { keepLaid } from './native-place.js'
import { panel } from './panel.js'

const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]']
const PLACES = ['left', 'right']
/** By this, the desktop knows who may close the window of the one that has one. */
const APART = 'beside the chat'
/** The desktop's refusals, for the person. All others are about the address. */
const REASONS = {
  'That Local VM desktop is already open': 'That one is open already.',
  'That desktop workspace slot is already open': 'Two are open already. Close one of them first.',
  'The desktop viewer must use HTTPS or the local VM address':
    'Others could read along on the way there. Its address has to begin with https://',
}

const { desktopViewer, desktopWorkspace } = globalThis.fwb
/** The desktops beside the conversation, by their place. They stay open while something else stands there. */
const open = new Map()
/** The address of the one in a window of its own, without what could be a password. */
let apart
/** What went wrong last. */
let trouble = ''
let redraw = () => {}
desktopWorkspace.onState((state) => {
  const desktop = open.get(state.contextId)
  if (!desktop) return
  if (state.status === 'closed' || state.status === 'error') open.delete(state.contextId)
  if (state.status === 'error') trouble = `${desktop.host} doesn’t answer.`
  desktop.state = state
  redraw()
})
desktopViewer.onState((state) => {
  if (!state.open) apart = undefined
  redraw()
})
// It outlives a page that is loaded anew.
desktopViewer.currentState().then((state) => {
  if (state.open && state.contextId === APART) apart ??= 'Another computer'
  redraw()
})

async function openAt(address) {
  trouble = ''
  const isWhole = /^\w+:[/][/]/.test(address)
  const typed = URL.parse(isWhole ? address : `http://${address}`)
  const isHere = LOOPBACK.includes(typed?.hostname)
  const url = isWhole || isHere ? typed : URL.parse(`https://${address}`)
  const { trouble: refusal } = await attempt(() => (isHere ? openBeside(url) : openApart(url)))
  if (refusal) trouble = REASONS[refusal] ?? (trouble || 'That isn’t the address of a desktop.')
  redraw()
}

async function openApart(url) {
  await desktopViewer.open(url?.href, url?.host, APART)
  apart = url.host
}

async function openBeside({ href, host }) {
  const place = PLACES.find((one) => !open.has(one)) ?? PLACES[0]
  const desktop = { host, state: { status: 'opening' } }
  if (!open.has(place)) open.set(place, desktop)
  redraw()
  // Its place here is laid out once the desktop has it.
  const bounds = { x: 0, y: 0, width: 640, height: 480 }
  try {
    await desktopWorkspace.open({ contextId: place, url: href, bounds })
  } catch (error) {
    if (open.get(place) === desktop) open.delete(place)
    throw error
  }
}

/** The desktops of two virtual machines, side by side. One of a service's computers gets a window of its own. */
export function desktopsBeside({ hide }) {
  const address = h('input', {
    name: 'address',
    'aria-label': 'The address of a desktop',
    autocomplete: 'off',
    dir: 'ltr',
  })
  address.placeholder = 'The address of a desktop'
  const told = h('p', { class: 'trouble', role: 'alert' })
  const elsewhere = h('p', { class: 'elsewhere' })
  const places = h('div', { class: 'desktops' })
  const drawn = new Map()
  const form = h(
    'form',
    {
      class: 'deeds',
      onsubmit(event) {
        event.preventDefault()
        const given = address.value.trim()
        // It may hold a password.
        address.value = ''
        if (given) openAt(given)
      },
    },
    address,
    h('button', { class: 'quiet' }, 'Open'),
  )
  const element = panel(
    { label: 'Other desktops', about: 'Two at a time; you type in one of them', hide },
    form,
    told,
    elsewhere,
    places,
  )

  function draw() {
    told.textContent = trouble
    elsewhere.replaceChildren(
      ...(apart
        ? [
            own(apart),
            ' is open in a window of its own. ',
            h('button', { class: 'quiet', onclick: closeApart }, 'Close'),
          ]
        : []),
    )
    for (const [place, { desktop, close, element }] of drawn)
      if (open.get(place) !== desktop) {
        close()
        element.remove()
        drawn.delete(place)
      }
    for (const place of PLACES) {
      const desktop = open.get(place)
      if (!desktop) continue
      if (!drawn.has(place)) {
        drawn.set(place, { desktop, ...desktopAt(place, desktop) })
        places.append(drawn.get(place).element)
      }
      drawn.get(place).changed()
    }
    places.hidden = !open.size
  }
  redraw = draw
  draw()
  return {
    element,
    close() {
      trouble = ''
      redraw = () => {}
      for (const { close } of drawn.values()) close()
    },
  }
}

const closeApart = () => attempt(() => desktopViewer.close(APART))

/** One of them, which the desktop lays over its place here. */
function desktopAt(place, desktop) {
  const { host } = desktop
  const state = h('p', { class: 'soft', role: 'status' })
  const screen = h('div', { class: 'screen' })
  let bounds
  const laid = keepLaid(screen, (where) => {
    bounds = where.bounds ?? bounds
    if (bounds) attempt(() => desktopWorkspace.layout([{ contextId: place, bounds, ...where }]))
  })
  const change = () => attempt(() => desktopWorkspace.setInteractive(desktop.state.interactive ? null : place))
  const hand = h('button', { class: 'quiet', onclick: change })
  return {
    element: h(
      'section',
      { 'aria-label': host, style: `order: ${PLACES.indexOf(place)}` },
      h('header', {}, h('div', { class: 'who' }, h('h3', {}, own(host)), state)),
      h(
        'div',
        { class: 'deeds' },
        hand,
        h('button', { class: 'quiet', onclick: () => attempt(() => desktopWorkspace.close(place)) }, 'Close'),
      ),
      screen,
    ),
    changed() {
      const { status, interactive } = desktop.state
      state.textContent = status === 'opening' ? 'Opening…' : interactive ? 'You type here' : 'You watch'
      hand.textContent = interactive ? 'Only watch' : 'Take over'
      laid.again()
    },
    close: laid.close,
  }
}
