let show = () => {}

/** Calls this with the parts of the address now, and whenever it changes. */
export function follows(run) {
  show = () => run(location.pathname.split('/').filter(Boolean).map(decodeURIComponent))
  addEventListener('popstate', show)
  // Buttons, not links: over the page, the engine would show where a link leads.
  addEventListener('click', ({ target }) => {
    const button = target.closest?.('[data-to]')
    if (button) go(button.dataset.to)
  })
  show()
}

/** Opens another address of the page. `instead`: there is no way back to the one before. */
export function go(path, { instead = false } = {}) {
  if (path === location.pathname) return
  history[instead ? 'replaceState' : 'pushState'](null, '', path)
  show()
}
