import { action, group } from '../shared/controls.js'
import { back, h, own } from '../shared/elements.js'
import { go } from '../shared/route.js'
import { anywhere, asked, groups, needs, ofApp, onOthers, otherNames } from './sections.js'

const titles = Object.assign({}, ...Object.values(groups))
/** Its sections stand together with those that another place's page doesn't have. */
const HERE = 'This computer'

/** Sections that the desktop has nothing for on this page, as it last said. */
let refused

async function learnRefused(fwb, place) {
  const answers = Object.entries(asked).map(async ([id, ask]) => {
    try {
      await ask(fwb, place)
      return []
    } catch {
      return [id]
    }
  })
  refused = (await Promise.all(answers)).flat()
}

/** Whoever came from the Settings of My Cloud, where their bots live, goes back to them. */
async function leaveVisit({ cloudSendPage } = {}) {
  const { shown, moved, place: server } = (await cloudSendPage?.keepHere()) ?? {}
  if (shown && moved && !server) cloudSendPage.openMyCloud()
  else go('/')
}

/** The list of sections on the left, and the chosen one beside it. `told` has what the app says meanwhile. */
export async function showSettings({ side, main, place, section, told, isLeft }) {
  const { fwb } = globalThis
  /** The page is another computer's, and these settings are this one's. */
  const isGuest = fwb?.remoteClient?.active === true
  async function again() {
    await showSettings({ side, main, place, section, told, isLeft })
    // What was pressed has gone. Only one of these shows.
    if (document.activeElement === document.body)
      for (const way of [side.querySelector('[aria-current]'), main.querySelector('.back')]) way.focus()
  }
  const isOthers = fwb?.app.ownPage === false
  if (isOthers) {
    const learnt = learnRefused(fwb, place)
    // Later sections come at once: nobody presses what is about to give way to them.
    if (!refused) await learnt
  }
  const isThere = (id) => {
    if (isGuest && !ofApp.includes(id)) return false
    if (id === 'bridge') return Boolean(fwb && place.development)
    // This computer's own server is the app itself, and nobody else gets in.
    if (id === 'server' && place.atHome) return false
    if (refused?.includes(id)) return false
    return fwb ? !needs[id] || Boolean(needs[id](fwb)) : anywhere.includes(id)
  }
  const offered = Object.keys(titles).filter(isThere)
  /** The place is a Cloud of the account that the person has signed in to. */
  const byAccount = isOthers && Object.keys(asked).some((id) => !refused.includes(id))
  /** Another place's page knows nothing of the person's account and keys: the window goes to this computer for those. */
  const elsewhere = isOthers && fwb.rail ? Object.keys(titles).filter((id) => needs[id] && !isThere(id)) : []
  const goThere = (id) =>
    fwb.rail.openComputer(Object.keys(otherNames).findLast((other) => otherNames[other] === id) ?? id)
  const wanted = (isOthers && onOthers[section]) || (otherNames[section] ?? section)
  const shown = [...offered, ...elsewhere].includes(wanted) ? wanted : offered[0]
  const { default: controls } = elsewhere.includes(shown)
    ? { default: () => [onThisComputer(() => goThere(shown))] }
    : await import(`./${shown}.js`)
  if (isLeft()) return

  const current = (id) => ({ 'aria-current': id === shown && 'page' })
  const link = (id) => h('button', { 'data-to': `/settings/${id}`, ...current(id) }, titles[id])
  const there = (id) => h('button', { 'data-opens': id, ...current(id), onclick: () => goThere(id) }, titles[id])
  function list([name, sections]) {
    const isHere = isOthers && name === HERE
    const entries = [...Object.keys(sections).filter(isThere).map(link), ...(isHere ? elsewhere.map(there) : [])]
    const title = isHere ? 'On this computer' : name
    return (
      entries.length > 0 &&
      h(
        'section',
        { 'aria-label': title },
        h('h2', {}, title),
        h(
          'ul',
          {},
          entries.map((entry) => h('li', {}, entry)),
        ),
      )
    )
  }
  const toTeam = place.isVisited ? { onclick: () => leaveVisit(fwb) } : { 'data-to': '/' }
  const hasKeyboard = side.contains(document.activeElement)
  const { scrollTop = 0 } = side.querySelector('nav') ?? {}
  side.replaceChildren(
    h(
      'header',
      {},
      h('h1', {}, 'Settings'),
      !place.atHome && !isGuest && h('p', { class: 'soft' }, 'of ', own(place.label)),
    ),
    h('nav', { class: 'sections', 'aria-label': 'Settings' }, Object.entries(groups).map(list)),
    told,
    h('footer', {}, h('button', { class: 'quiet', ...toTeam }, 'Back to your team')),
  )
  // The list stays where it was, and shows which one is open.
  side.querySelector('nav').scrollTop = scrollTop
  side.querySelector('[aria-current]').scrollIntoView({ block: 'nearest' })
  if (hasKeyboard) side.querySelector('[aria-current]').focus()
  const content = h('div', {}, h('header', {}, back('/settings', 'All settings'), h('h2', {}, titles[shown])))
  main.replaceChildren(h('section', { class: 'settings' }, content))
  try {
    content.append(...(await controls({ fwb, place, again, byAccount })).filter(Boolean))
  } catch {
    content.append(h('p', { class: 'trouble', role: 'alert' }, 'This can’t be shown now.'))
  }
}

/** For a section that the strip of places has asked this page for. */
const onThisComputer = (open) =>
  group(undefined, undefined, action('It is among the settings of this computer', 'Open', open, { main: true }))
