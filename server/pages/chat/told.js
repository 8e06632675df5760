import { h, own } from '../shared/elements.js'
import { isClosed, keepClosed } from './closed.js'

/**
 * What the app has to say, below the list of bots: the first of these lines that isn't empty is shown, whichever loads first.
 * `news` is about that list.
 */
export function whatIsTold({ atHome, damagedFile }, news) {
  const { fwb = {} } = globalThis
  const { cloudPlan, cloudSendPage, placeMove, twoPlaces, updater, updatesConsent, workspaces } = fwb
  const lines = [
    damagedFile && !isClosed('damage', damagedFile) && damaged(damagedFile),
    workspaces && import('./place-line.js').then(({ placeLine }) => placeLine(fwb)),
    cloudSendPage && import('./move-line.js').then(({ moveLine }) => moveLine(fwb)),
    cloudSendPage && import('./bot-move-lines.js').then(({ someMoveLine }) => someMoveLine(fwb)),
    placeMove && import('./bot-move-lines.js').then(({ placeMoveLine }) => placeMoveLine(fwb)),
    cloudPlan && import('./trial-line.js').then(({ trialLine }) => trialLine(fwb)),
    news,
    updater && import('./update-line.js').then(({ updateLine }) => updateLine(fwb)),
    atHome && twoPlaces && import('./together-line.js').then(({ togetherLine }) => togetherLine(fwb)),
  ].filter(Boolean)
  const told = h('div', { class: 'told' }, lines.map(inItsPlace))
  keepKeyboard(told)
  // It can wait until there is nothing else to say.
  if (atHome && updatesConsent)
    Promise.allSettled(lines)
      .then(() => import('./update-emails-line.js'))
      .then(({ updateEmailsLine }) => told.append(updateEmailsLine(fwb)))
  return told
}

/** A card often goes with what its button did. The keyboard is below it then, as the next card asks something else. */
function keepKeyboard(told) {
  let last
  told.addEventListener('focusin', ({ target }) => {
    last = target
  })
  new MutationObserver(() => {
    if (!last || last.isConnected) return
    last = undefined
    if (document.activeElement === document.body) told.nextElementSibling?.querySelector('button')?.focus()
  }).observe(told, { childList: true, subtree: true })
}

function inItsPlace(line) {
  const place = h('div')
  Promise.resolve(line).then(
    (element) => place.replaceWith(element),
    () => place.remove(),
  )
  return place
}

function damaged(file) {
  const what = 'The disk damaged some of what is kept here. All that could be read is back. The damaged file is kept:'
  function onclick() {
    keepClosed('damage', file)
    line.remove()
  }
  const line = h(
    'div',
    { role: 'status' },
    h('p', {}, `${what} `, own(file)),
    h('button', { class: 'quiet', onclick }, 'Close'),
  )
  return line
}
