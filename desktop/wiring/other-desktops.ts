import { randomUUID } from 'node:crypto'
import type { Sender } from '../../platform/hub.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { DesktopViewer } from '../viewers/desktops/desktop-viewer.ts'
import type { DesktopWorkspace } from '../viewers/desktops/desktop-workspace.ts'
import type { Everywhere } from './everywhere.ts'

/** The desktops of other computers, as this computer's page opens them: one in a window of its own, two beside the chat. */
export function wireOtherDesktops({ shell, mainWindow, icon, words, t }: Everywhere) {
  const { hub, windows } = shell
  /** Counts the documents that the window's page has left. */
  let left = 0
  let sideBySide: { readonly owner: AppWindow; readonly desktops: DesktopWorkspace } | undefined

  const apart = onFirstUse(async () => {
    const { createDesktopViewer } = await import('../viewers/desktops/desktop-viewer.ts')
    return createDesktopViewer({ ...shell, icon, t, language: words.language })
  })
  const inWindow: Readonly<Record<string, (viewer: DesktopViewer, from: Sender, ...values: unknown[]) => unknown>> = {
    'desktop-viewer:open': (viewer, { page }, url, title, contextId) =>
      viewer.open(windows.holding(page), url, title, contextId),
    'desktop-viewer:close': (viewer, _, contextId) => viewer.close(contextId),
    'desktop-viewer:state-now': (viewer) => viewer.state(),
  }
  for (const [channel, answer] of Object.entries(inWindow))
    hub.answer(
      channel,
      localOnly(channel, async (from, ...values) => answer(await apart.open(), from, ...values)),
    )

  const besideChat: Readonly<Record<string, (given: unknown, desktops: DesktopWorkspace | undefined) => unknown>> = {
    'desktop-workspace:layout': (items, desktops) => desktops?.layout(items) ?? false,
    'desktop-workspace:set-interactive': (contextId, desktops) =>
      desktops ? desktops.setInteractive(contextId) : contextId === undefined || contextId === null,
    'desktop-workspace:close': (contextId, desktops) => desktops?.close(contextId) ?? true,
  }
  for (const [channel, answer] of Object.entries(besideChat))
    hub.answer(
      channel,
      localOnly(channel, (from, given) => {
        ownWindow(from)
        return answer(given, sideBySide?.desktops)
      }),
    )
  hub.answer(
    'desktop-workspace:open',
    localOnly('desktop-workspace:open', async (from, input) => {
      ownWindow(from)
      const before = left
      const { createDesktopWorkspaceManager } = await import('../viewers/desktops/desktop-workspace.ts')
      const owner = ownWindow(from)
      if (left !== before) throw new Error('The page that wanted the desktop has gone')
      sideBySide ??= {
        owner,
        desktops: createDesktopWorkspaceManager({
          owner,
          windows,
          notify: (state) => void (owner.page.alive() && owner.page.send('desktop-workspace:state', state)),
          partitionPrefix: `marlzelk-desktop-workspace-${randomUUID()}`,
        }),
      }
      return sideBySide.desktops.open(input)
    }),
  )

  function ownWindow({ page }: Sender): AppWindow {
    const owner = mainWindow.current()
    if (!owner || page !== owner.page) throw new Error('The two-desktop view is available only to the main app window')
    if (sideBySide && sideBySide.owner !== owner) throw new Error('The two-desktop view belongs to another app window')
    return owner
  }

  return {
    /** What stands beside the chat ends with the page that opened it, since its addresses hold passwords. */
    watch(window: AppWindow) {
      function end() {
        left += 1
        if (sideBySide?.owner === window) sideBySide.desktops.closeAll()
      }
      window.page.on('started', ({ frame, inPlace }) => void (frame.main && !inPlace && end()))
      window.page.on('gone', end)
      window.on('closed', () => {
        end()
        if (sideBySide?.owner === window) sideBySide = undefined
      })
    },
  }
}
