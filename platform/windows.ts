import type { On, Refusable } from './events.ts'
import type { Box, Point, Size } from './geometry.ts'
import type { Page, PageOptions } from './pages.ts'
import type { Picture } from './pictures.ts'

export interface Display {
  readonly id: string
  readonly box: Box
  /** What panels and docks leave free. */
  readonly workArea: Box
  readonly scale: number
}

export interface Windows {
  /** The window answers at once; its page is there to be told what to load. */
  make(options: WindowOptions): AppWindow
  /** A page of its own to lay over or beside a window's page. */
  view(options: ViewOptions): View
  /** Living windows, the oldest first. */
  all(): AppWindow[]
  /** The window that shows this page, as its own or in a view. */
  holding(page: Page): AppWindow | undefined
  /** The primary display comes first. */
  displays(): Display[]
  pointer(): Promise<Point>
  /** Whether the person prefers a dark theme. */
  dark(): boolean
  /**
   * How much larger the person has this window's page, or that of the oldest window: boxes of the app's own are drawn alike.
   * Never below 1.
   */
  zoom(over?: AppWindow): number
}

export interface ViewOptions extends PageOptions {
  /**
   * Where its page paints nothing, the window's own page shows: as a still picture, taken whenever the view comes or
   * grows or that page has loaded, which no page can read. Such a view shows once it has been placed.
   */
  readonly seeThrough?: boolean
}

export interface WindowOptions extends PageOptions {
  readonly title: string
  /** Without x and y the desktop places the window. */
  readonly box: Size & Partial<Point>
  readonly least?: Size
  readonly parent?: AppWindow
  /** Made without being shown. Its page loads and runs all the same. */
  readonly hidden?: boolean
  /** What is painted before the page is; such as "#111111". */
  readonly colour?: string
  readonly icon?: Picture
  readonly frameless?: boolean
  /** macOS: lets the page fill the window, with the window's buttons over it at this point. */
  readonly buttonsAt?: Point
  readonly transparent?: boolean
  readonly fixedSize?: boolean
  readonly offTaskbar?: boolean
  /** Above all other windows, on every workspace. */
  readonly floating?: boolean
  /** Takes clicks but never the keyboard. */
  readonly neverFocused?: boolean
}

/** A native window around one page. Once it is gone, everything but `alive` throws. */
export interface AppWindow {
  readonly page: Page
  alive(): boolean
  state(): WindowState
  /** Where the window is now, or where it would be if it were neither maximised, minimised nor full screen. */
  box(which?: 'now' | 'normal'): Box
  place(box: Partial<Box>): void
  /** "quiet" shows it without taking the keyboard from another app. */
  show(how?: 'focus' | 'quiet'): void
  hide(): void
  focus(): void
  set(state: 'minimised' | 'maximised' | 'full-screen' | 'normal'): void
  title(): string
  setTitle(text: string): void
  setColour(value: string): void
  setOffTaskbar(off: boolean): void
  /** The taskbar shows it as this launcher's, not as one of the app's windows. */
  standUnder(launcher: OwnLauncher): void
  /** macOS: moves the window's buttons, where `buttonsAt` has put them over the page. */
  placeButtons(at: Point): void
  /**
   * Lays a view over the page, above earlier ones, and a driven one below all others. A view stands in one window at a time,
   * and ends with it unless it is driven.
   */
  attach(view: View): void
  /** Takes the view off; its page goes on running out of sight. */
  detach(view: View): void
  /** Asks the window to close; a listener may refuse. */
  close(): void
  /** Ends the window without asking anybody. */
  destroy(): void
  readonly on: On<WindowEvents>
}

/** A launcher that opens one window of the app. */
export type OwnLauncher = LinuxLauncher | WindowsLauncher

export interface LinuxLauncher {
  /** The desktop entry's name, without its ending. */
  readonly entry: string
  /** The entry's `StartupWMClass`. */
  readonly windowClass: string
  readonly icon?: Picture
}

interface WindowsLauncher {
  /** Its AppUserModelId. */
  readonly appId: string
  readonly appIconPath?: string
  readonly appIconIndex?: number
  /** What a click on the taskbar's button starts once the window is closed, and the name of that. */
  readonly relaunchCommand: string
  readonly relaunchDisplayName: string
}

export interface WindowState {
  readonly visible: boolean
  readonly focused: boolean
  readonly minimised: boolean
  readonly maximised: boolean
  readonly fullScreen: boolean
}

export interface WindowEvents {
  show: undefined
  hide: undefined
  /** The page's first paint. A hidden window may never have one: wait with a limit. */
  painted: undefined
  focus: undefined
  blur: undefined
  /** Moved or resized, by the person or by the app. */
  placed: Box
  minimise: undefined
  maximise: undefined
  /** Neither minimised, maximised nor full screen any more. */
  restore: undefined
  /** The page has a title of its own, which becomes the window's unless it is refused. */
  'page-title': Refusable & { readonly title: string }
  /** Raised at every request to close, by the person or by the app. */
  close: Refusable
  /** The window is gone, however it ended. Raised once. */
  closed: undefined
}

/** A page that stands in a window beside its own. */
export interface View {
  readonly page: Page
  /** Within the window's content. */
  place(box: Box): void
  show(visible: boolean): void
  /** What shows through it looks different now. */
  lookThrough(): void
  /** Ends the page. */
  destroy(): void
}
