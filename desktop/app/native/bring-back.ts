import type { AppWindow } from '../../../platform/windows.ts'

/** Shows a window with the keyboard in it, as large as it was before it was minimised or hidden. */
export function bringBack(window: AppWindow) {
  const { minimised, maximised, fullScreen } = window.state()
  if (minimised) window.set(fullScreen ? 'full-screen' : maximised ? 'maximised' : 'normal')
  window.show()
  window.focus()
}
