import { isClosed, keepClosed } from '../chat/closed.js'
import { h } from '../shared/elements.js'
import { browserBeside } from './browser.js'
import { desktopsBeside } from './desktops.js'
import { phoneBeside } from './phone.js'

/** There is no room for both then. */
const narrow = matchMedia('(width < 1000px)')

const KINDS = {
  browser: { name: 'Browser', make: browserBeside },
  desktops: { name: 'Desktops', make: desktopsBeside },
  phone: { name: 'Phone', make: phoneBeside },
}

/** What stands beside the conversation: the open bot's browser, other desktops, or the phone. The person can hide it. */
export function createBeside(main) {
  /** By bot, whether the person hid its browser. Where that would take the conversation's place, it waits until they want it. */
  const hidden = new Map()
  /** What they want to see instead, whichever bot they talk to. */
  let wanted
  let shown
  let redraw = () => {}
  narrow.addEventListener('change', () => redraw())

  function choose(kind, bot) {
    wanted = kind === 'browser' ? undefined : kind
    hidden.set(bot.id, !kind)
    if (bot.browses) keepClosed(`browser ${bot.id}`, String(!kind))
    // What was pressed goes. Whoever clicked writes to the bot next, and not to a button.
    const isByKeyboard = document.activeElement.matches(':focus-visible')
    redraw()
    if (isByKeyboard) main.querySelector('.kinds [aria-current]')?.focus()
  }

  /** The conversation has a button that brings back what was hidden. */
  function show(bot, { beside: button }) {
    redraw = () => button.isConnected && show(bot, { beside: button })
    if (!hidden.has(bot.id) && isClosed(`browser ${bot.id}`, 'true')) hidden.set(bot.id, true)
    const own = bot.browses ? 'browser' : undefined
    const kind = wanted ?? ((hidden.get(bot.id) ?? narrow.matches) ? undefined : own)
    const next = own ?? 'desktops'
    button.hidden = kind !== undefined
    button.textContent = KINDS[next].name
    button.onclick = () => choose(next, bot)

    const id = kind === 'browser' ? `${kind} ${bot.id}` : kind
    if (shown?.id !== id) {
      shown?.panel.close()
      shown?.panel.element.remove()
      shown = undefined
    }
    if (!kind) return
    if (!shown) {
      const hide = () => {
        choose(undefined, bot)
        button.focus()
      }
      shown = { id, panel: KINDS[kind].make({ bot, hide }) }
    }
    const { element } = shown.panel
    // Drawn anew, they would lose the keyboard.
    const choices = `${bot.id} ${bot.browses}`
    if (shown.choices !== choices) {
      element.querySelector('.kinds')?.remove()
      element.prepend(kinds(kind, bot))
      shown.choices = choices
    }
    if (!main.contains(element)) main.append(element)
  }

  const kinds = (open, bot) =>
    h(
      'nav',
      { class: 'kinds', 'aria-label': 'Beside the conversation' },
      Object.entries(KINDS)
        .filter(([kind]) => kind !== 'browser' || bot.browses)
        .map(([kind, { name }]) =>
          h(
            'button',
            { class: 'quiet', 'aria-current': kind === open && 'true', onclick: () => choose(kind, bot) },
            name,
          ),
        ),
    )

  return {
    show,
    choose,
    changed: () => shown?.panel.changed?.(),
    /** Whether the person is in there now, as far as that can be told. */
    hasKeyboard: async () => shown?.panel.hasKeyboard?.(),
  }
}
