let show = () => {}
/** What the address names couldn't be loaded. */
let isMissing = false

/**
 * Calls this with the parts of the address now, and whenever it changes. What takes a while to show asks `isLeft` whether the
 * person has gone on meanwhile.
 */
export function follows(run) {
  show = async () => {
    const { pathname } = location
    const isLeft = () => location.pathname !== pathname
    try {
      await run(pathname.split('/').filter(Boolean).map(decodeURIComponent), isLeft)
      isMissing = false
    } catch (error) {
      isMissing = true
      throw error
    }
  }
  addEventListener('popstate', show)
  // Buttons, not links: over the page, the engine would show where a link leads.
  addEventListener('click', ({ target }) => {
    const button = target.closest?.('[data-to]')
    if (button) go(button.dataset.to)
  })
  show()
}

/** For a page whose server answers again. */
export const showMissing = () => isMissing && show()

/** Opens another address of the page. `instead`: there is no way back to the one before. */
export function go(path, { instead = false } = {}) {
  if (path === location.pathname) return
  history[instead ? 'replaceState' : 'pushState'](null, '', path)
  show()
}
