import { browserBeside } from './browser.js'

/** There is no room for both then. */
const narrow = matchMedia('(width < 1000px)')

/** What the open bot works with, beside the conversation with it: now its browser. The person can hide it. */
export function createBeside(main) {
  /** By bot, what the person chose. Where it would take the conversation's place, it waits until they want it. */
  const hidden = new Map()
  let shown
  let redraw = () => {}
  narrow.addEventListener('change', () => redraw())
  return { show, changed: () => shown?.panel.changed() }

  /** Without a bot there is nothing to show. The conversation has a button that brings back what was hidden. */
  function show(bot, { beside: button }) {
    redraw = () => button.isConnected && show(bot, { beside: button })
    const isHidden = bot !== undefined && (hidden.get(bot.id) ?? narrow.matches)
    const hide = (now) => () => {
      hidden.set(bot.id, now)
      redraw()
      if (now) button.focus()
    }
    button.hidden = !isHidden
    button.textContent = 'Browser'
    button.onclick = hide(false)
    if (shown?.id !== bot?.id || isHidden) {
      shown?.panel.close()
      shown?.panel.element.remove()
      shown = undefined
    }
    if (!bot || isHidden) return
    shown ??= { id: bot.id, panel: browserBeside(bot, { hide: hide(true) }) }
    if (!main.contains(shown.panel.element)) main.append(shown.panel.element)
  }
}
