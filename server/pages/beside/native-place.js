/**
 * Keeps something of the desktop's, such as another site's page, exactly over an element of this page. `lay` hears where that
 * is and whether it can be seen, since what the desktop lays there would cover a dialog. It answers whether the person types
 * there now.
 */
export function keepLaid(element, lay) {
  let told
  function look({ anew = false } = {}) {
    const { x, y, width, height } = element.getBoundingClientRect()
    const visible = width >= 1 && height >= 1 && !document.querySelector('dialog[open]')
    // The person may have made the page larger, but not its window.
    const zoom = outerWidth / innerWidth || 1
    const bounds = { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom }
    const now = JSON.stringify(visible && bounds)
    if (now === told && !anew) return
    told = now
    return lay(visible ? { visible, bounds } : { visible })
  }
  /** As with a frame: once that is gone, what the person goes on typing isn't for the field that they were in before. */
  async function followKeyboard() {
    const isThere = !document.hasFocus() && (await look({ anew: true }))
    if (isThere && !document.hasFocus()) element.focus({ preventScroll: true })
    return isThere
  }
  element.tabIndex = -1
  addEventListener('blur', followKeyboard)
  const sizes = new ResizeObserver(() => look())
  for (const one of [element, document.documentElement]) sizes.observe(one)
  const dialogs = new MutationObserver(() => look())
  dialogs.observe(document.body, { childList: true, subtree: true, attributeFilter: ['open'] })
  return {
    /** Tells once more: whoever lay there may be another one now. */
    again: () => look({ anew: true }),
    hasKeyboard: followKeyboard,
    close() {
      removeEventListener('blur', followKeyboard)
      sizes.disconnect()
      dialogs.disconnect()
      lay({ visible: false })
    },
  }
}
