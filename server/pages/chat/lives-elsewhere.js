import { attempt } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'

/** Where to write to a bot that has moved away, and its way back; what was said here stays to be read. */
export function livesElsewhere({ id, name, movedTo: { team } }, trouble) {
  const button = (label, run) =>
    run &&
    h(
      'button',
      {
        class: 'quiet',
        onclick: () =>
          attempt(() => needsAccount().then(run)).then(({ trouble: why = '' }) => trouble.replaceChildren(why)),
      },
      label,
    )
  const { cloudAccount, placeMove } = globalThis.fwb ?? {}
  /** The desktop's own words speak of a Cloud that comes back by itself. */
  async function needsAccount() {
    if (team.id !== 'my-cloud') return
    const { status, message } = await cloudAccount.state()
    if (status === 'reauth-required' || (status === 'signed-out' && message !== 'restoring'))
      throw new Error('This computer is signed out. Sign in under Places first.')
  }
  async function bringBack() {
    const { trouble: why } = await attempt(() => placeMove.start(id, 'computer'))
    if (!why) return
    const { sources = [] } = await placeMove.state()
    const isAway = sources.some(({ key, state }) =>
      // Nobody asks how My Cloud is for this: that would wake it.
      key === 'cloud' ? team.id === 'my-cloud' : team.id === `place-${key}` && state === 'offline',
    )
    // The desktop's own words are for a move that has begun: they say that it goes on.
    throw new Error(isAway ? `${team.name} can’t be reached now. Try again once it is back.` : why)
  }
  const isOwnPlace = team.id === 'my-cloud' || team.id.startsWith('place-')
  return h(
    'p',
    { class: 'lives' },
    h('span', {}, own(name), ' lives in ', own(team.name), ' now.'),
    button('Go there', wayTo(team)),
    button('Bring it back', placeMove && isOwnPlace && bringBack),
  )
}

/** Each page of the app opens places in its own way, and some can't. */
function wayTo({ id }) {
  const { app, cloudAccount, cloudSendPage, placeMove } = globalThis.fwb ?? {}
  if (id === 'my-cloud') return cloudAccount && (() => cloudSendPage.openMyCloud())
  // It may be another one than this, and a server's page isn't told.
  if (id.startsWith('computer-')) return undefined
  if (id.startsWith('place-')) return placeMove && (() => placeMove.open(id.replace('place-', '')).then(isOpened))
  const teams = app?.ownPage ? cloudAccount : cloudSendPage
  return teams && (() => teams.openTeam(id))
}
function isOpened({ opened }) {
  if (!opened) throw new Error('It isn’t among your places any more.')
}
