import type { Off } from '../../events.ts'
import type { Box } from '../../windows.ts'

/**
 * The engine's native window for one page. It is caught as the engine makes it, before the window manager or the
 * person sees it, and then only ever stands inside windows of ours.
 */
export interface Surface {
  readonly id: number
  /** Puts it into this native window, on top of what is there. */
  attach(window: number, box: Box): void
  place(box: Box): void
  show(visible: boolean): void
  /** Gives it the keyboard. */
  focus(): void
  /** Takes it out of sight; its page goes on. */
  park(): void
  onFocus(run: (focused: boolean) => void): Off
  /** The person pressed a mouse button on it. */
  onPress(run: () => void): Off
}

export interface Surfaces {
  /** The surface whose page has this title: give a page a title nobody else has, then claim it. */
  claim(title: string): Promise<Surface>
}
