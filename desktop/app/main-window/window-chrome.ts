import type { Point } from '../../../platform/geometry.ts'
import type { WindowOptions } from '../../../platform/windows.ts'

/** A window's colour until its page paints, so that neither theme flashes in the other's. */
export const windowBackground = (prefersDark: boolean) => (prefersDark ? '#111111' : '#ecece9')

/** Where macOS puts its three buttons: in the bar that the page draws, or clear of the page's corner. */
export const TRAFFIC_LIGHTS = { framed: { x: 12, y: 11 }, unframed: { x: 16, y: 16 } } satisfies Record<string, Point>

/** How a window's edge looks. With `frame` the page draws a bar of its own, on Windows with buttons of its own. */
export function windowChromeOptions(
  platform: NodeJS.Platform,
  frame = true,
): Pick<WindowOptions, 'frameless' | 'buttonsAt'> {
  if (platform === 'darwin') return { buttonsAt: frame ? TRAFFIC_LIGHTS.framed : TRAFFIC_LIGHTS.unframed }
  return platform === 'win32' && frame ? { frameless: true } : {}
}
