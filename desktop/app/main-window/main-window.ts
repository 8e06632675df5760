import type { Bridge } from '../../../platform/pages.ts'
import type { AppWindow, WindowOptions, Windows } from '../../../platform/windows.ts'

/** The one window onto a place's pages, made anew when it is needed and gone. */
export function createMainWindow<Options extends Omit<WindowOptions, 'bridge'>>({
  windows,
  options,
  bridge,
  wire,
  load,
  cancelOpening,
}: {
  windows: Windows
  options: () => Options
  bridge: Bridge
  /** What watches over each new window, before it loads anything. */
  wire: (window: AppWindow, options: Options) => void
  /** The first page of a new window. */
  load: (window: AppWindow) => void
  /** Ends what was under way to open a place. */
  cancelOpening: () => void
}) {
  let current: AppWindow | undefined
  let hadOne = false

  const living = () => (current?.alive() ? current : undefined)

  return {
    current: living,
    /** Whether this launch has made one, open or not. */
    hadOne: () => hadOne,
    /** With `deferNavigation` the caller says what it loads. */
    create({ deferNavigation = false } = {}): AppWindow {
      const made = options()
      const window = windows.make({ ...made, bridge })
      current = window
      hadOne = true
      window.on('closed', () => {
        if (current === window) current = undefined
      })
      wire(window, made)
      if (!deferNavigation) load(window)
      return window
    },
    /** Moves the window to another address; false when it didn't get there. The person's own choice ends every late retry. */
    async navigate(url: string, { keepingRecovery = false } = {}): Promise<boolean> {
      if (!keepingRecovery) cancelOpening()
      const window = living()
      if (!window) return false
      return window.page.load(url).then(
        () => true,
        () => false,
      )
    },
  }
}
export type MainWindow = ReturnType<typeof createMainWindow>
