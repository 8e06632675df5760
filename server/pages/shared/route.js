let show = () => {}

/** Calls this with the parts of the address now, and whenever it changes. */
export function follows(run) {
  show = () => run(location.pathname.split('/').filter(Boolean).map(decodeURIComponent))
  addEventListener('popstate', show)
  addEventListener('click', (event) => {
    const link = event.target.closest?.('a[href^="/"]')
    if (!link || event.button || event.ctrlKey || event.metaKey || event.shiftKey) return
    event.preventDefault()
    go(link.getAttribute('href'))
  })
  show()
}

/** Opens another address of the page. `instead`: there is no way back to the one before. */
export function go(path, { instead = false } = {}) {
  if (path === location.pathname) return
  history[instead ? 'replaceState' : 'pushState'](null, '', path)
  show()
}
