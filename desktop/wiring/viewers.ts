import type { Child } from '../../platform/children.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { BrowserPanes } from '../viewers/browser-panes/browser-pane-main.ts'
import { isPaneMessage, PANE_MESSAGE } from '../viewers/browser-panes/pane-message.ts'
import type { Everywhere } from './everywhere.ts'

/** What this computer's page shows beside the chat: the browsers of its bots. They load with the first of them. */
export function wireViewers({
  shell,
  launch,
  mainWindow,
  senders,
  isAlwaysOn,
  log,
}: Everywhere & {
  /** Whether bots go on while no window is open. */
  isAlwaysOn: () => boolean
}) {
  let server: Child | undefined
  let panes: BrowserPanes | undefined
  const { open } = onFirstUse(async () => {
    const { createBrowserPanes } = await import('../viewers/browser-panes/browser-pane-main.ts')
    panes = createBrowserPanes({
      shell,
      owner: mainWindow.current,
      keepsRunning: () => process.platform === 'darwin' || launch.hiddenStart || isAlwaysOn(),
      quitting: () => launch.quitting,
      log,
    })
    if (server) panes.attach(server)
    return panes
  })

  shell.hub.answer(
    'browser-pane:show',
    localOnly('browser-pane:show', async ({ page }, input) => {
      if (page !== mainWindow.current()?.page) throw new Error('The browser pane belongs to the main app window')
      return (await open()).show(input)
    }),
  )
  /** A frame inside the page may show a browser, but not act for the person. */
  const ofPersons: Readonly<Record<string, (panes: BrowserPanes, input: unknown) => unknown>> = {
    'browser-pane:hold': (panes, input) => panes.hold(input),
    'browser-cookies:sources': ({ signIns }) => signIns.sources(),
    'browser-cookies:offer': ({ signIns }, input) => signIns.offer(input),
    'browser-cookies:import': ({ signIns }, input) => signIns.import(input),
  }
  for (const [channel, answer] of Object.entries(ofPersons))
    shell.hub.answer(
      channel,
      localOnly(channel, async (from, input) => {
        senders.requireMainWindowSender(from, 'Sign-in import belongs to the main app window')
        return answer(await open(), input)
      }),
    )

  return {
    /** Takes each new server of this computer. */
    attach(child: Child) {
      server = child
      if (panes) panes.attach(child)
      else child.post({ type: PANE_MESSAGE, op: 'hello' })
    },
    name: 'browser panes',
    receive(child: Child, message: unknown): boolean {
      if (!isPaneMessage(message)) return false
      open().then(
        (panes) => panes.receive(child, message),
        (error) => log(`browser panes: ${reasonOf(error)}`),
      )
      return true
    },
    watch(window: AppWindow) {
      window.page.on('started', ({ frame, inPlace }) => void (frame.main && !inPlace && panes?.pageLeft()))
      window.page.on('gone', () => panes?.pageLeft())
      window.on('closed', () => panes?.windowClosed())
    },
    close: () => panes?.closeAll(),
  }
}
