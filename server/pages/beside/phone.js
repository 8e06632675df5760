import { attempt } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { panel } from './panel.js'

/** Between two pictures, in milliseconds: nobody tells when the phone shows something else. */
const PAUSE = 400
/** What moved less was a tap. */
const STILL = 0.02
const KEYS = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  Backspace: 'delete',
  Enter: 'enter',
  Escape: 'back',
}
const GONE = 'That Android device is no longer connected'
const REASONS = {
  'adb-unavailable': 'This computer lacks Android’s platform tools, which phones are reached by.',
  'adb-failed': 'Android’s platform tools don’t work here.',
}

/** The phone on the cable: its picture, to click and swipe on, and a way to write there. */
export function phoneBeside({ hide }) {
  const { androidDevice } = globalThis.fwb
  const name = own('Phone')
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const picture = h('img', {
    alt: 'What the phone shows. Arrows, Enter and Escape go there.',
    tabindex: 0,
    hidden: true,
  })
  picture.draggable = false
  const text = h('input', {
    'aria-label': 'Write on the phone',
    placeholder: 'Write on the phone',
    autocomplete: 'off',
  })
  let serial
  let wasThere = false
  let pressed
  let closed = false

  async function send(payload) {
    const { trouble: why } = await attempt(() => androidDevice.input(serial, payload))
    say(why)
    return !why
  }
  /** The phone's own refusals are for the person. What its tools say when they break off isn't. */
  function say(why = '') {
    trouble.textContent = why.startsWith('Command failed') ? GONE : why
  }
  const key = (name) => send({ type: 'key', key: name })
  const press = (label, name) => h('button', { type: 'button', class: 'quiet', onclick: () => key(name) }, label)

  const at = ({ clientX, clientY }) => {
    const { x, y, width, height } = picture.getBoundingClientRect()
    const part = (length, whole) => Math.min(Math.max(length / whole, 0), 1)
    return { x: part(clientX - x, width), y: part(clientY - y, height) }
  }
  picture.onpointerdown = (event) => {
    picture.setPointerCapture(event.pointerId)
    pressed = { ...at(event), since: event.timeStamp }
  }
  picture.onpointerup = (event) => {
    if (!pressed) return
    const { x: fromX, y: fromY, since } = pressed
    pressed = undefined
    const { x, y } = at(event)
    const size = { width: picture.naturalWidth, height: picture.naturalHeight }
    if (Math.hypot(x - fromX, y - fromY) < STILL) send({ type: 'tap', ...size, x, y })
    else send({ type: 'swipe', ...size, fromX, fromY, toX: x, toY: y, durationMs: event.timeStamp - since })
  }
  picture.onkeydown = (event) => {
    if (!KEYS[event.key]) return
    event.preventDefault()
    key(KEYS[event.key])
  }

  const element = panel(
    { label: 'Phone', title: name, about: 'The one on the cable', hide },
    h(
      'form',
      {
        class: 'deeds',
        async onsubmit(event) {
          event.preventDefault()
          const { value } = text
          // Whoever writes on meanwhile keeps that.
          text.value = ''
          if (value && !(await send({ type: 'text', text: value }))) text.value ||= value
        },
      },
      text,
      h('button', { class: 'quiet' }, 'Write'),
      press('Back', 'back'),
      press('Home', 'home'),
      press('Recent', 'recent'),
    ),
    trouble,
    h('div', { class: 'screen' }, picture),
  )
  element.classList.add('phone')

  async function find() {
    const { value, trouble: why } = await attempt(() => androidDevice.status())
    const [device] = value?.devices ?? []
    if (device) {
      serial = device.serial
      name.textContent = device.model
    } else say(why ?? REASONS[value.reasonCode] ?? (wasThere ? GONE : 'No phone is plugged in.'))
  }

  async function look() {
    const { value, trouble: why } = await attempt(() => androidDevice.frame(serial))
    if (value) {
      // What was wrong with the phone is over. What was wrong with a wish stands until the next one.
      if (picture.hidden) say()
      picture.src = value.dataUrl
      wasThere = true
    } else {
      say(why)
      serial = undefined
    }
    picture.hidden = !value
  }

  async function watch() {
    while (!closed) {
      if (document.visibilityState === 'visible' && element.checkVisibility()) await (serial ? look() : find())
      await new Promise((next) => setTimeout(next, PAUSE))
    }
  }
  watch()
  return {
    element,
    close() {
      closed = true
    },
  }
}
