import { browserBeside } from './browser.js'

/** What the open bot works with, beside the conversation with it: now its browser. The person can hide it. */
export function createBeside(main) {
  /** By bot, what the person chose. Where it would take the conversation's place, it waits until they want it. */
  const hidden = new Map()
  let shown
  return { show, changed: () => shown?.panel.changed() }

  /** Without a bot there is nothing to show. The conversation has a button that brings back what was hidden. */
  function show(bot, { beside: button }) {
    const isHidden = bot !== undefined && (hidden.get(bot.id) ?? matchMedia('(width < 1000px)').matches)
    button.hidden = !isHidden
    button.textContent = 'Browser'
    button.onclick = () => {
      hidden.set(bot.id, false)
      show(bot, { beside: button })
    }
    if (shown?.id !== bot?.id || isHidden) {
      shown?.panel.close()
      shown?.panel.element.remove()
      shown = undefined
    }
    if (!bot || isHidden) return
    function hide() {
      hidden.set(bot.id, true)
      show(bot, { beside: button })
      button.focus()
    }
    shown ??= { id: bot.id, panel: browserBeside(bot, { hide }) }
    if (!main.contains(shown.panel.element)) main.append(shown.panel.element)
  }
}
