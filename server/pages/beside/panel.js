import { h } from '../shared/elements.js'

/** What stands beside the conversation until the person hides it. `label` is for those who hear the page. */
export const panel = ({ label, title = label, about, hide }, ...content) =>
  h(
    'section',
    { class: 'beside', 'aria-label': label },
    h(
      'header',
      {},
      h('div', { class: 'who' }, h('h2', {}, title), h('p', { class: 'soft' }, about)),
      h('button', { class: 'quiet', onclick: hide }, 'Hide'),
    ),
    ...content,
  )
