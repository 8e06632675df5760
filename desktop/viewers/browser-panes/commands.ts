import type { AppWindow } from '../../../platform/windows.ts'
import type { Clock } from '../../ground/clock.ts'
import { captureUndrawn, windowDraws } from './browser-pane-capture.ts'
import type { PaneToMain } from './browser-pane-wire.ts'
import type { Tab } from './browsers.ts'

const CAPTURE_MS = 10_000
/** Each takes the page away from what it shows, an open dialog with it. */
const LEAVING = ['Page.navigate', 'Page.reload', 'Page.navigateToHistoryEntry', 'Page.close']

type Command = Pick<Extract<PaneToMain, { op: 'cdp' }>, 'method' | 'params' | 'session'>

/** Has a tab do what its program says, also while a dialog is open there. */
export function createCommands({ owner, clock }: { owner: () => AppWindow | undefined; clock: Clock }) {
  return async (tab: Tab, { method, params, session }: Command): Promise<object> => {
    const { page, gate } = tab
    const ofPage = !session
    const pictures = ofPage && method === 'Page.captureScreenshot'
    const send = () => (pictures ? capture(tab, params) : page.debug.command(method, params, session))
    if (ofPage && LEAVING.includes(method)) return gate.leave(() => gate.run(method, params, send))
    if (!method.startsWith('Input.')) return gate.run(method, params, send)
    tab.inFlight += 1
    try {
      return await gate.run(method, params, send)
    } finally {
      tab.inFlight -= 1
      tab.botInputAt = clock.now()
    }
  }

  async function capture({ page, view }: Tab, params: object) {
    const late = Promise.withResolvers<never>()
    const words = `The page did not draw within ${CAPTURE_MS / 1_000} s, so no screenshot was taken.`
    const stopTimer = clock.after(CAPTURE_MS, () => late.reject(new Error(words)))
    const undrawn = view && !windowDraws(owner())
    const taken = undrawn ? captureUndrawn(page, params, clock) : page.debug.command('Page.captureScreenshot', params)
    return Promise.race([taken, late.promise]).finally(stopTimer)
  }
}
