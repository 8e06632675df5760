import { live, looked } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { trialInWords } from '../shared/plan-words.js'

const LOOK_MS = 60_000

/** Tells what comes of the person's free trial, once a day: on this computer's page or on My Cloud's. */
export function trialLine({ cloudPlan }) {
  let said
  async function look() {
    const { notice, trial } = await cloudPlan.state().catch(() => ({})) // Other people's pages are told nothing.
    if (notice) said = trialInWords(trial)
    // While another card stands in front of it, nobody has read it.
    if (notice && !document.hidden && line.checkVisibility()) cloudPlan.noticeSeen()
    return said
  }
  const source = looked(look, () => line, { everyMs: LOOK_MS })
  async function close() {
    await cloudPlan.noticeSeen()
    said = undefined
    source.tell()
  }
  const line = live(
    source,
    (words) => words,
    (words) =>
      words
        ? [
            h('p', {}, words),
            h('button', { class: 'quiet', 'data-to': '/settings/plan' }, 'Your plan'),
            h('button', { class: 'quiet', onclick: close }, 'Close'),
          ]
        : [],
  )
  line.role = 'status'
  return line
}
