import type { Off } from '../../events.ts'
import type { Box, Point, Size } from '../../geometry.ts'

/** Where on the screen the person pressed something, in pixels. */
export interface Press extends Point {
  /** Whether it was the right mouse button. */
  readonly right: boolean
}

/** What a person does to a page. */
export type Input = 'keyDown' | 'mouseDown' | 'wheel'

/**
 * The engine's native window for one page. It is caught as the engine makes it, before the window manager or the
 * person sees it, and then only ever stands inside windows of ours.
 */
export interface Surface {
  readonly id: number
  /** Puts it into this native window, on top of what is there or right below another surface in it. */
  attach(window: number, box: Box, below?: Surface): void
  place(box: Box): void
  /** Shows no more of it than this much from its top left; without a size, all of it. */
  clip(size?: Size): Promise<void>
  /** Asks for the keyboard. It comes when the window that shows the surface has it. */
  focus(): void
  /** Gives it the keyboard at once, whoever has it now. */
  takeKeyboard(): void
  /** Has its page believe that it has the keyboard, or no longer, while another one goes on having it. */
  feelKeyboard(now: boolean): void
  /** Puts it on top of what else stands in its window. */
  raise(): void
  /** Tells the page whether it fills the screen, as it had asked. */
  fillsScreen(now: boolean): void
  /** Tells the page whether its window is there to be seen. One that isn't paints nothing, and can't keep the screen on. */
  inSight(now: boolean): void
  /** Takes it out of sight; its page goes on. */
  park(): void
  onFocus(run: (focused: boolean) => void): Off
  /** The page asks to fill the screen, or no longer. */
  onFullScreen(run: (wanted: boolean) => void): Off
  /** The page has, or may have, another title. */
  onTitle(run: () => void): Off
  /** The person pressed a mouse button on it. */
  onPress(run: (press: Press) => void): Off
  /** The person, and no program, gave the page something. */
  onInput(run: (input: Input) => void): Off
  /** Settles once all that they have pressed until now is told. */
  pressesTold(): Promise<void>
  /** The page wants the keyboard, or the person chose it by pressing a mouse button on it. */
  onChosen(run: () => void): Off
  /**
   * Settles when the engine's dialog for this page, such as the one for printing, is closed, with whether the person said
   * yes to it; undefined without one.
   */
  dialog(): Promise<boolean> | undefined
  /** Such a dialog has opened. */
  onDialog(run: (agreed: Promise<boolean>) => void): Off
}

export interface Surfaces {
  /** The surface whose page has this title: give a page a title nobody else has, then claim it. */
  claim(title: string): Promise<Surface>
  /** Tells of each press of the person's, in whatever window of whatever app. */
  onPress(run: (right: boolean) => void): Off
  /**
   * Keeps closed what the engine shows over the pages of this surface's window by itself, such as the list of a field: it
   * would get the clicks on a menu above it.
   */
  withoutLists(surface: Surface): Off
}
