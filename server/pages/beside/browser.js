import { attempt } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { ask, oneAtATime } from '../shared/server.js'
import { keepLaid } from './native-place.js'
import { panel } from './panel.js'
import { bringSignIn } from './sign-in.js'

/** What a bot's browser shows, beside the conversation with it. The page there is the desktop's, laid over this one. */
export function browserBeside({ bot: { id, name }, hide }) {
  const { browserPane } = globalThis.fwb
  const of = `/api/bots/${encodeURIComponent(id)}/browser`
  const title = own('')
  const address = own('')
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const question = h('div', { class: 'question' })
  // While the page asks something, the desktop takes it off: the question stands in its place.
  const screen = h('div', { class: 'screen', onfocus: goOnThere }, question)
  let state = {}

  const takeOver = h('button', { class: 'quiet', onclick: hold })
  const signIn = h(
    'button',
    { class: 'quiet', onclick: () => bringSignIn({ bot: id, site: state.url }) },
    'Bring a sign-in…',
  )
  const element = panel(
    { label: `${name}’s browser`, title, about: address, hide },
    h('div', { class: 'deeds' }, takeOver, signIn),
    trouble,
    screen,
  )
  const laid = keepLaid(screen, async (where) => {
    const answer = await attempt(() => browserPane.show({ botId: id, ...where }))
    say(answer)
    return answer.value?.focused === true
  })

  function say({ trouble: why = '' }) {
    trouble.textContent = why
  }

  async function hold() {
    const wish = !state.held
    const { value, trouble: why } = await attempt(() => browserPane.hold({ botId: id, held: wish }))
    say({ trouble: why ?? (value.held === wish ? '' : 'That didn’t work. Please try again.') })
    await refresh()
  }

  const refresh = oneAtATime(async () => {
    state = await ask(`GET ${of}`)
    const { url = '', title: called, held, dialog } = state
    title.textContent = called || `${name}’s browser`
    address.textContent = URL.parse(url)?.host || url
    takeOver.textContent = held ? 'Hand back' : 'Take over'
    signIn.hidden = !url.startsWith('http')
    const asked = JSON.stringify(dialog)
    if (question.dataset.asked === asked) return
    question.dataset.asked = asked ?? ''
    question.replaceChildren(...(dialog ? [asks(dialog)] : []))
    if (document.activeElement === screen) goOnThere()
  })

  /** The person was in the page that asks. */
  function goOnThere() {
    question.querySelector('input, button:last-child')?.focus()
  }

  /** The page stands still until somebody answers it: its bot, or the person here. */
  function asks({ type, message }) {
    const text = type === 'prompt' && h('input', { 'aria-label': 'Your answer', autocomplete: 'off', dir: 'auto' })
    const answer = async (accept) =>
      say(await attempt(() => ask(`POST ${of}/answer`, { accept, ...(text && { promptText: text.value }) })))
    function onsubmit(event) {
      event.preventDefault()
      answer(true)
    }
    return h(
      'form',
      { class: 'asks', role: 'alert', onsubmit },
      h('p', { dir: 'auto' }, message),
      text,
      h(
        'p',
        { class: 'buttons' },
        type !== 'alert' && h('button', { class: 'quiet', type: 'button', onclick: () => answer(false) }, 'Cancel'),
        h('button', { class: 'quiet' }, 'OK'),
      ),
    )
  }

  refresh()
  return {
    element,
    /** The browser shows something else, or is another one. */
    changed() {
      laid.again()
      refresh()
    },
    hasKeyboard: laid.hasKeyboard,
    close: laid.close,
  }
}
