import { h } from './elements.js'

/** Takes the whole window while the app closes and opens again: nobody should take that for a crash. */
export const closesForAMoment = (title, line) =>
  document.body.append(
    h('div', { class: 'moment', role: 'alert' }, h('h1', {}, title), h('p', { class: 'soft' }, line)),
  )
