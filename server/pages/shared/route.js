let show = () => {}
/** What the address names couldn't be loaded. */
let isMissing = false

/** Calls this with the parts of the address now, and whenever it changes. */
export function follows(run) {
  show = async () => {
    try {
      await run(location.pathname.split('/').filter(Boolean).map(decodeURIComponent))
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
