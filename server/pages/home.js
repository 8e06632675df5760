import { attempt } from './shared/controls.js'
import { h, own } from './shared/elements.js'
import { clock, day } from './shared/figures.js'
import { closesWithBotsHome, WITH_THEM } from './shared/moment.js'
import { signIn } from './shared/sign-in.js'

/** This computer's screen: why the person's Cloud isn't shown, and what they can do. The app opens it as soon as it can. */
const { accountSheet, cloudPlan, home, rail } = globalThis.fwb
// The places at the side stay where they are.
rail?.drawsFrame()
// At once: the app waits for it, and closes.
if (location.search === '?bots-home') closesWithBotsHome()
const title = h('h1', { role: 'status' })
const line = h('p', { class: 'soft' })
const trouble = h('p', { class: 'trouble', role: 'alert' })
// Whatever this place waits for, the person's others are a click away.
const toPlaces = h('button', { class: 'quiet', onclick: () => accountSheet.open() }, 'Places')
const buttons = h('div', { class: 'buttons' }, toPlaces)

const SETUP = {
  checking: 'It is ready. Its name is on its way to this computer.',
  starting: 'It starts for the first time.',
}
const CAUSES = {
  host: 'The hosting provider restarts it.',
  no_answer: 'It runs, but doesn’t answer.',
}

/** What each screen says, and its buttons. */
const screens = {
  opening: (name) =>
    location.search === '?bots-coming'
      ? { title: ['Your bots are on their way home'], line: WITH_THEM }
      : { title: ['Opening ', name, '…'] },
  waking: (name) => ({ title: ['Waking ', name, '…'], line: 'It slept, and is back in a moment.' }),
  setup: (name, { step, slow }) => ({
    title: [name, ' is being set up'],
    line: `${SETUP[step] ?? 'This takes a few minutes.'}${slow ? ' It takes longer than usual.' : ''}`,
  }),
  working: (name, { operation }) => ({
    title: [name, ' is busy'],
    line: operation.expectedAt
      ? `It should be back at ${clock(operation.expectedAt)}. Nothing is lost.`
      : 'It comes back by itself. Nothing is lost.',
  }),
  offline: (name, { reason, cause, host, held, retryAt }) => ({
    title: [name, retryAt ? ' opens in a few minutes' : ' doesn’t answer'],
    line: [
      !navigator.onLine && 'This computer isn’t connected to a network.',
      retryAt && 'This computer signed in very often just now.',
      host ? navigator.onLine && `This network doesn’t seem to let the app reach ${host}.` : (reason ?? CAUSES[cause]),
      retryAt ? `The next try is at ${clock(retryAt)}.` : !held && 'The app keeps trying.',
    ]
      .filter(Boolean)
      .join(' '),
    buttons: [retry],
  }),
  signin: (name, { other }) => ({
    title: ['Sign in to open ', name],
    line: other
      ? 'Your bots moved to another account’s Cloud than the one that is signed in here.'
      : 'This computer is signed out.',
    buttons: [toSignIn],
  }),
  plan: (name, { machine, member }) =>
    machine === 'failed'
      ? { title: [name, ' couldn’t be set up'], line: 'The service tries again by itself.', buttons: [retry] }
      : {
          title: [name, machine === 'payment-problem' ? ' has a payment problem' : ' is stopped'],
          line: member ? 'Its owner can start it again.' : 'Your plan says why.',
          buttons: [member ? retry : toBills],
        },
  ended: (name, { deleteAt }) => ({
    title: [name, ' has ended'],
    line: deleteAt ? `What it holds is kept until ${day(deleteAt)}.` : 'It doesn’t run any more.',
    buttons: deleteAt ? [toBills] : [],
  }),
  checkout: (name) => ({
    title: [name, ' isn’t paid for yet'],
    line: 'Its checkout was never finished.',
    buttons: [toBills],
  }),
  payment: (name) => ({
    title: [name, ' has a payment problem'],
    line: 'It opens again once that is solved.',
    buttons: [toBills],
  }),
}

const button = (label, run, look) =>
  h(
    'button',
    {
      class: look,
      async onclick({ currentTarget }) {
        const hadKeyboard = document.activeElement === currentTarget
        currentTarget.disabled = true
        trouble.textContent = ''
        const { trouble: why } = await attempt(run)
        if (why) trouble.textContent = why
        currentTarget.disabled = false
        // The engine takes it from whatever can't be pressed.
        if (hadKeyboard && document.activeElement === document.body) currentTarget.focus()
      },
    },
    label,
  )
const retry = () => button('Try again', async () => show(await home.retry(true)))
const toSignIn = () => button('Sign in', () => signIn(globalThis.fwb))
/** The service's page, in the person's browser. */
const toBills = () => button('Bills and payment', () => cloudPlan.manage())
const REFUSALS = { refused: 'It can’t be removed now.', failed: 'The service didn’t answer. Try again.' }
/** Asked by a second press: the desktop answers no to every box that a page would open. */
function remove(name) {
  const first = button('Remove from list', () => first.replaceWith(surely), 'quiet')
  const surely = button(['Yes, remove ', own(name)], async () => {
    const outcome = await home.remove()
    if (outcome !== 'removed' && outcome !== 'gone') trouble.textContent = REFUSALS[outcome] ?? 'It can’t be removed.'
  })
  return first
}

let shown
function show(view) {
  const news = JSON.stringify([view, navigator.onLine])
  if (news === shown) return
  shown = news
  const name = view.name ?? 'My Cloud'
  const said = screens[view.screen]?.(own(name), view) ?? screens.opening(own(name))
  title.replaceChildren(...said.title)
  line.textContent = said.line ?? ''
  const offered = (said.buttons ?? []).map((make) => make())
  buttons.replaceChildren(toPlaces, ...(view.removable ? [remove(name)] : []), ...offered)
}

home.onState(show)
show(await home.state())
document.getElementById('root').append(h('main', { class: 'door waits' }, title, line, trouble, buttons))
// Back from sleep or another network, the place may be there again.
addEventListener('online', () => home.retry().then(show))
addEventListener('offline', () => home.state().then(show))
