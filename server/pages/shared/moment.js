import { h } from './elements.js'

/** The longest that the app takes to close. One that is still there goes on. */
const LONGEST_MS = 30_000

/** Takes the whole window while the app closes and opens again, which nobody should take for a crash. Answers what ends it. */
export function closesForAMoment(title, line) {
  const moment = h(
    'div',
    { class: 'moment', role: 'alert' },
    h('h1', {}, ...[title].flat()),
    h('p', { class: 'soft' }, line),
  )
  document.body.append(moment)
  const end = () => moment.remove()
  setTimeout(end, LONGEST_MS)
  return end
}

export const WITH_THEM = 'The app closes for a moment and opens again with them.'
export const closesWithBotsHome = () => closesForAMoment('Your bots are home', WITH_THEM)
