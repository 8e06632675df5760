import type { Desk } from '../../../platform/desk.ts'
import type { Hub } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { normalizeUnreadCount } from './unread-count.ts'

/** Shows on the app's icon how much waits unread. The count outlives the window whose page gave it. */
export function installUnreadBadge({
  hub,
  desk,
  mainWindow,
}: {
  hub: Hub
  desk: Desk
  mainWindow: () => AppWindow | undefined
}) {
  let count = 0

  const apply = () => desk.setBadge(count)
  hub.hear('desktop:unread-count', ({ page }, value) => {
    if (page !== mainWindow()?.page) return
    count = normalizeUnreadCount(value)
    apply()
  })
  return { apply }
}
