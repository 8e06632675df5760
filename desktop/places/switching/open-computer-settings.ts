import type { AppWindow } from '../../../platform/windows.ts'
import { tellThisComputer } from './shown-page.ts'

/** "Switch to This computer" in a Cloud's settings: the settings then open here, at the same page. */
export async function openComputerSettings(
  { window, showLocal }: { window: () => AppWindow | undefined; showLocal: () => Promise<unknown> },
  page: string,
) {
  await showLocal()
  if (page) tellThisComputer(window(), 'app:open-settings', page)
}
