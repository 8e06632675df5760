import x11 from 'x11'
import type { Display } from './display.ts'

/** Whether somebody manages windows and blends them, now. Both can come and go while the app runs. */
export interface WindowManager {
  /** Without one, windows have no frames, and moving, raising and focusing them is up to us. */
  there(): boolean
  /** Whether windows can be seen through. */
  blends(): boolean
}

interface FixesExtension {
  SelectSelectionInput(window: number, selection: number, changes: number): void
}

export async function watchWindowManager({ display }: { display: Display }): Promise<WindowManager> {
  const { X, root, atoms, ask } = display
  let manager = 0
  let compositor = 0

  const fixes = await display.extension<FixesExtension>('fixes')
  const anyChange = 7
  fixes?.SelectSelectionInput(root, atoms._NET_WM_CM_S0, anyChange)
  display.onAny(({ name, wid, atom, selection }) => {
    if (name === 'PropertyNotify' && wid === root && atom === atoms._NET_SUPPORTING_WM_CHECK) findManager()
    if (name === 'SelectionNotify' && selection === atoms._NET_WM_CM_S0) findCompositor()
  })
  await Promise.all([findManager(), findCompositor()])
  return { there: () => manager !== 0, blends: () => compositor !== 0 }

  async function findManager() {
    const window = (await display.property(root, atoms._NET_SUPPORTING_WM_CHECK))?.readUInt32LE() ?? 0
    if (window) watch(window)
    // The root keeps this note of a window manager that has ended; the note on its own window is gone with it.
    const alive = window && (await display.property(window, atoms._NET_SUPPORTING_WM_CHECK))
    manager = alive ? window : 0
  }

  async function findCompositor() {
    compositor = await ask<number>((done) => X.GetSelectionOwner(atoms._NET_WM_CM_S0, done))
  }

  function watch(window: number) {
    X.ChangeWindowAttributes(window, { eventMask: x11.eventMask.StructureNotify | x11.eventMask.PropertyChange })
    const off = display.on(window, ({ name, atom }) => {
      if (name !== 'DestroyNotify' && atom !== atoms._NET_SUPPORTING_WM_CHECK) return
      off()
      findManager()
    })
  }
}
