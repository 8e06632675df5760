import { action, fact, group, live, toldHere } from '../shared/controls.js'
import { h, hears, own } from '../shared/elements.js'
import { oneAtATime } from '../shared/server.js'
import { byMail, inBrowser, LENDS, NOT_BY_BROWSER, REFUSED, SIGNED_IN } from '../shared/sign-in.js'

const { fwb } = globalThis
const NOT_SIGNED_OUT = {
  moving: 'Your bots are moving right now. Sign out once they have arrived.',
  failed: 'That didn’t work. Please try again, with your system’s keyring unlocked: the sign-in is kept there.',
}

/** What few people need stands folded below the rest. */
export const folded = (title, open, ...content) =>
  h('details', { name: 'more', open }, h('summary', {}, title), ...content)

const signIn = (title, about, { email, verify }) =>
  folded(
    title,
    email !== undefined,
    group(
      undefined,
      about,
      inBrowser(async () => {
        const { outcome, code } = await fwb.accounts.addBrowser()
        if (outcome !== 'browser') throw new Error(NOT_BY_BROWSER)
        return `Your browser asks whether this is you. The page there shows ${code}.`
      }),
      byMail({ start: fwb.accounts.addStart, verify, email }),
    ),
  )

const signedIn = ({ id, email, about }, begins) =>
  action(
    own(email),
    'Sign out',
    async () => {
      begins()
      const { outcome } = await fwb.accounts.signOut(id)
      if (outcome in NOT_SIGNED_OUT) throw new Error(NOT_SIGNED_OUT[outcome])
    },
    { about },
  )

/** The accounts that wait, which only their places name. */
function waitingAmong(places) {
  const accounts = new Map()
  for (const { group: id, email, signIn } of places)
    if (email && id !== 'active') accounts.set(id, { id, email, about: signIn ? 'Its sign-in has ended' : 'Signed in' })
  return [...accounts.values()]
}

/**
 * Who is signed in here, drawn again when that changes, and signing in to one more. `email` is of an account that has to sign
 * in anew.
 */
export function accounts(email) {
  const more = h('div')
  /** What came of the last sign-in, and whether that is news. */
  let added
  let isNew = false
  let before
  const state = oneAtATime(async () => {
    const [{ active, locked }, byBrowser, { places }] = await Promise.all([
      fwb.accounts.list(),
      fwb.accounts.addResult(),
      fwb.workspaces.places(),
    ])
    if (byBrowser) ended(byBrowser)
    // What somebody is filling in stays.
    const offer = locked ? 'unlock' : active?.signIn ? 'again' : Boolean(active)
    if (before !== offer || isNew) drawMore(active, locked)
    before = offer
    isNew = false
    const others = waitingAmong(places)
    const about = active?.signIn ? 'Its sign-in has ended' : others.length > 0 ? 'In use' : 'Signed in'
    return { all: [...(active ? [{ ...active, about }] : []), ...others], outcome: added?.outcome }
  })
  function ended(came) {
    added = came
    isNew = true
    if (came.outcome in SIGNED_IN) email = undefined
  }
  async function verify(code) {
    const came = await fwb.accounts.addVerify(code)
    if (came.outcome in SIGNED_IN) {
      ended(came)
      await readAgain()
    }
    return came
  }
  function drawMore(active, locked) {
    if (locked) return more.replaceChildren(group(undefined, undefined, fact(REFUSED.saved)))
    const again = email ?? (active?.signIn ? active.email : undefined)
    const title = again ? `Sign in again as ${again}` : active ? 'Another account' : 'Sign in to Zelk Cloud'
    const about = again ? undefined : active ? 'The one in use stays signed in.' : LENDS
    const hadKeyboard = more.contains(document.activeElement)
    more.replaceChildren(signIn(title, about, { email: again, verify }))
    if (hadKeyboard) more.querySelector('summary').focus()
  }

  /** What came of the time before is no news any more. */
  const signsOut = () => {
    added = undefined
  }
  const list = toldHere(state)
  const now = live(
    list,
    (found) => found,
    ({ all, outcome }) => [
      outcome && h('p', { role: 'status' }, SIGNED_IN[outcome] ?? REFUSED[outcome]),
      all.length > 0 && group(undefined, undefined, ...all.map((one) => signedIn(one, signsOut))),
    ],
  )
  async function readAgain() {
    const hadRows = now.querySelector('button')
    const found = await state()
    list.tell(found)
    // The last account has gone, and next comes the way back in.
    if (hadRows && found.all.length === 0) more.querySelector('summary')?.focus()
  }
  hears(more, fwb.accounts.onChanged, readAgain)
  return [now, more]
}
