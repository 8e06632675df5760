import { go } from './route.js'

/** Where each leads. */
const SECTIONS = { 'team-map': 'teams', plan: 'plan' }

/** Tells the desktop what the rail beside this page should know, and does what its foot asks for. */
export function standBesideRail({ rail }) {
  rail.drawsFrame()
  rail.setUnread(false)
  rail.onAct((action) => go(`/settings/${SECTIONS[action] ?? 'about'}`))
}

/** The colours that the page wears now. */
export function showLook({ rail }, skin) {
  const style = getComputedStyle(document.documentElement)
  // By way of an element, which has the colours as they come out.
  const sample = document.body.appendChild(document.createElement('i'))
  const colour = (name) => {
    sample.style.color = `var(${name})`
    return getComputedStyle(sample).color
  }
  const paint = {
    '--color-ink': colour('--ink'),
    '--color-ink-secondary': colour('--soft'),
    '--color-card': colour('--card'),
    '--color-edge': colour('--line'),
    '--color-accent': colour('--accent'),
    '--code-color-scheme': style.colorScheme === 'dark' || skin === 'midnight' ? 'dark' : 'light',
  }
  sample.remove()
  rail.showLook({ skin, paint })
}
