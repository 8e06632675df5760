import type { NativeWindow } from '../display/native-window.ts'
import type { Pane } from './pane.ts'

/** Lets one page of a window fill the screen, as a video does, and puts everything back afterwards. */
export function createFullScreen({
  native,
  panes,
}: {
  native: Pick<NativeWindow, 'state' | 'set' | 'box' | 'on'>
  /** From the lowest up. */
  panes: () => Iterable<Pane>
}) {
  let filling: Pane | undefined
  let before: 'full-screen' | 'maximised' | 'normal' = 'normal'
  /** The window was told to fill the screen, and has yet to. */
  let coming = false

  native.on('size', (size) => filling?.cover(size))
  native.on('full-screen', (now) => {
    coming = false
    if (now) filling?.fillsScreen(true)
    // The person left it by the window manager's own means.
    else end()
  })

  return { pane: () => filling, begin, end }

  function begin(pane: Pane) {
    const surface = pane.surface()
    if (!surface || filling === pane) return
    end()
    filling = pane
    const { fullScreen, maximised } = native.state()
    before = fullScreen ? 'full-screen' : maximised ? 'maximised' : 'normal'
    pane.cover(native.box())
    surface.raise()
    if (fullScreen) pane.fillsScreen(true)
    else {
      coming = true
      native.set('full-screen')
    }
  }

  function end() {
    const filled = filling
    if (!filled) return
    filling = undefined
    filled.fillsScreen(false)
    filled.cover(undefined)
    for (const pane of panes()) pane.surface()?.raise()
    if ((coming || native.state().fullScreen) && before !== 'full-screen') native.set(before)
    coming = false
  }
}
