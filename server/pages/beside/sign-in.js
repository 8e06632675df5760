import { action, attempt, TRY_LATER } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'

/** Nobody could look there, or not in time. */
const UNREADABLE = 'unreadable'

function cameOf({ ok, reason, imported }) {
  // The bot's browser may refuse all that it is given.
  if (reason === UNREADABLE || (ok && imported === 0)) throw new Error(TRY_LATER)
  return ok ? 'The bot is signed in there now.' : 'You aren’t signed in there in this one.'
}

/** Has the person choose a browser of theirs, and brings what they are signed in with at a site to the bot's. */
export async function bringSignIn({ bot, site }) {
  const { browserCookies } = globalThis.fwb
  const said = h('p', { role: 'status' })
  const choices = h('div', { class: 'rows' })
  const host = URL.parse(site)?.host ?? site
  const dialog = h(
    'dialog',
    { 'aria-labelledby': 'bring-sign-in', onclose: () => dialog.remove() },
    h(
      'div',
      { class: 'waits' },
      h('h2', { id: 'bring-sign-in' }, 'Bring a sign-in for ', own(host)),
      h('p', { class: 'soft' }, 'The bot is signed in there as you are, until you sign out there.'),
      choices,
      said,
      h('p', { class: 'buttons' }, h('button', { class: 'quiet', onclick: () => dialog.close() }, 'Close')),
    ),
  )
  // A double click asks once.
  if (document.querySelector('dialog')) return
  document.body.append(dialog)
  dialog.showModal()

  const about = { botId: bot, site }
  const [{ value: sources = [] }, { value: offer }] = await Promise.all([
    attempt(() => browserCookies.sources()),
    attempt(() => browserCookies.offer(about)),
  ])
  if (!offer?.offered || !sources.length) {
    said.textContent = offer && offer.reason !== UNREADABLE ? 'None of your browsers is signed in there.' : TRY_LATER
    return
  }
  choices.append(
    ...sources.flatMap(({ id: source, name, profiles }) =>
      // It can take minutes: their browser’s keyring may ask them first.
      profiles.map(({ id: profile, name: whose }) =>
        action(own(name), 'Bring', () => browserCookies.import({ ...about, source, profile }).then(cameOf), {
          about: own(whose),
        }),
      ),
    ),
  )
}
