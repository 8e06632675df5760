// Draws what the main process sends and tells it what the person presses. Runs as a bridge: `shell` is given.
shell.on('draw', (markup, widest, highest) => {
  document.documentElement.style.cssText = `--widest: ${widest}px; --highest: ${highest}px`
  document.body.innerHTML = markup
  const main = document.body.firstElementChild
  const { width, height } = main.getBoundingClientRect()
  main.tabIndex = -1
  main.focus()
  if (isKnown || document.querySelector('input[data-first]')) goToFirst()
  shell.tell('drawn', Math.ceil(width), Math.ceil(height))
})

/**
 * Whoever has pages read out to them hears first that a window has come, and what is in it, and would miss a button that
 * has the keyboard from the beginning.
 */
const news = 300
let isKnown = false
addEventListener('focus', () => {
  setTimeout(() => {
    isKnown = true
    if (document.activeElement === document.body.firstElementChild) goToFirst()
  }, news)
})
const goToFirst = () => document.querySelector('[data-first]')?.focus()

/** Milliseconds without a press in which the person can have seen what is asked. */
const seen = 500
let lastPress = Infinity
let read = false
/** A press counts from its beginning, however long it is held. */
let pressing = false
shell.on('shown', () => {
  lastPress = performance.now()
})

/**
 * A page can have the person click or type quickly, and open a box under their pointer. Until they pause, nothing that
 * they press answers it.
 */
function unread(event) {
  if (!event.isTrusted) return
  const now = performance.now()
  const begins = event.type === 'pointerdown'
  // Not each press ends with a click: it can scroll, or be the other button's.
  read ||= (begins || !pressing) && !event.repeat && now - lastPress >= seen
  lastPress = now
  pressing = begins
  if (pressing || read || (event.type === 'keydown' && !['Enter', ' '].includes(event.key))) return
  event.preventDefault()
  event.stopImmediatePropagation()
}
addEventListener('pointerdown', unread, true)
addEventListener('click', unread, true)
addEventListener('keydown', unread, true)

addEventListener('click', ({ target }) => {
  const button = target.closest?.('[data-press]')
  if (button) shell.tell('press', button.dataset.press)
})

addEventListener('keydown', (event) => {
  const pressing = ['Enter', ' ', 'Escape'].includes(event.key)
  // A key that was already down when the box opened answers nothing.
  if (event.repeat && pressing) return event.preventDefault()
  if (event.defaultPrevented) return
  if (event.key === 'Escape') return shell.tell('cancel')
  if (event.key === 'Enter' && !event.target.closest('button')) document.querySelector('button.main')?.click()
})
