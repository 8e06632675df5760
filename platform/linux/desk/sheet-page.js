// Draws what the main process sends and tells it what the person presses. Runs as a bridge: `shell` is given.
shell.on('draw', (markup) => {
  document.body.innerHTML = markup
  const { width, height } = document.body.firstElementChild.getBoundingClientRect()
  document.querySelector('[data-first]')?.focus()
  shell.tell('drawn', Math.ceil(width), Math.ceil(height))
})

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
