import { back, h } from '../shared/elements.js'
import { anywhere, needs, otherNames, sections } from './sections.js'

/** The list of sections on the left, and the chosen one beside it. */
export async function showSettings({ side, main, place, section }) {
  const { fwb } = globalThis
  const again = () => showSettings({ side, main, place, section })
  const isThere = (id) => (fwb ? !needs[id] || needs[id] in fwb : anywhere.includes(id))
  const offered = Object.keys(sections).filter(isThere)
  const wanted = otherNames[section] ?? section
  const shown = offered.includes(wanted) ? wanted : offered[0]
  const { default: controls } = await import(`./${shown}.js`)

  const link = (id) =>
    h('button', { 'data-to': `/settings/${id}`, 'aria-current': id === shown && 'page' }, sections[id])
  const hasKeyboard = side.contains(document.activeElement)
  side.replaceChildren(
    h('header', {}, h('h1', {}, 'Settings')),
    h(
      'nav',
      { 'aria-label': 'Settings' },
      h(
        'ul',
        {},
        offered.map((id) => h('li', {}, link(id))),
      ),
    ),
    h('footer', {}, h('button', { class: 'quiet', 'data-to': '/' }, 'Back to your team')),
  )
  if (hasKeyboard) side.querySelector('[aria-current]').focus()
  const heading = h('header', {}, back('/settings', 'All settings'), h('h2', {}, sections[shown]))
  const content = h('div')
  main.replaceChildren(h('section', { class: 'settings' }, heading, content))
  try {
    content.append(...(await controls({ fwb, place, again })).filter(Boolean))
  } catch {
    content.append(h('p', { class: 'trouble', role: 'alert' }, 'This can’t be shown now.'))
  }
}
