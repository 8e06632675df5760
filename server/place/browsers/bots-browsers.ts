import { onFirstUse } from '../../../desktop/ground/first-use.ts'
import { isPaneMessage } from '../../../desktop/viewers/browser-panes/pane-message.ts'
import type { BrowsersNeeds, OpenBrowsers } from './open-browsers.ts'

/** The browsers that this computer's bots can have. All that is behind them loads with the first one. */
export function createBotsBrowsers(needs: BrowsersNeeds) {
  let opened: OpenBrowsers | undefined
  const { open } = onFirstUse(async () => {
    const { openBrowsers } = await import('./open-browsers.ts')
    opened = openBrowsers(needs)
    return opened
  })

  return {
    open,
    /** Nothing before a bot had one. */
    opened: () => opened,
    /** Takes what the desktop says of them. False for all else. */
    take(raw: unknown): boolean {
      if (!isPaneMessage(raw)) return false
      // It greets each server.
      if (raw.op !== 'hello') void open().then((browsers) => browsers.take(raw))
      return true
    },
  }
}
