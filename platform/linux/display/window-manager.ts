import x11 from 'x11'
import type { Size } from '../../geometry.ts'
import type { Display } from './display.ts'

/** Whether somebody manages windows and blends them, now. Both can come and go while the app runs. */
export interface WindowManager {
  /** Without one, windows have no frames, and moving, raising and focusing them is up to us. */
  there(): boolean
  /** Whether windows can be seen through. */
  blends(): boolean
  /** What frames add to a window's content; nothing until the window manager has said so. */
  frame(): Size
  /** The person asked for the app outside of it, as by a click on a note. The next window to come forward shows this token. */
  letForward(token: string): void
  /** A window comes forward. Without the token, some window managers would only say that it is ready. */
  comesForward(window: number): void
}

interface FixesExtension {
  SelectSelectionInput(window: number, selection: number, changes: number): void
}

const noFrame = { width: 0, height: 0 }

export async function watchWindowManager({ display }: { display: Display }): Promise<WindowManager> {
  const { X, root, atoms, ask } = display
  let manager = 0
  let compositor = 0
  let frame = noFrame
  let token = ''
  /** Stands for the windows to come when the window manager is asked about their frames. */
  const sample = X.AllocID()

  const fixes = await display.extension<FixesExtension>('fixes')
  const anyChange = 7
  fixes?.SelectSelectionInput(root, atoms._NET_WM_CM_S0, anyChange)
  X.CreateWindow(sample, root, 0, 0, 100, 100, 0, 0, 0, 0, { eventMask: x11.eventMask.PropertyChange })
  display.on(sample, readFrame)
  display.onAny(({ name, wid, atom, selection }) => {
    if (name === 'PropertyNotify' && wid === root && atom === atoms._NET_SUPPORTING_WM_CHECK) findManager()
    if (name === 'SelectionNotify' && selection === atoms._NET_WM_CM_S0) findCompositor()
  })
  await Promise.all([findManager(), findCompositor()])
  return {
    there: () => manager !== 0,
    blends: () => compositor !== 0,
    frame: () => frame,
    letForward(given) {
      token = given
    },
    comesForward(window) {
      if (!token) return
      X.ChangeProperty(0, window, atoms._NET_STARTUP_ID, atoms.UTF8_STRING, 8, Buffer.from(token))
      endWait(token)
      token = ''
    },
  }

  /** The desktop shows that the person waits for a window, until it is told that it is there. */
  function endWait(token: string) {
    const said = Buffer.from(`remove: ID="${token.replace(/["\\]/g, '\\$&')}"\0`)
    const atOnce = 20
    for (let from = 0; from < said.length; from += atOnce) {
      const part = from === 0 ? atoms._NET_STARTUP_INFO_BEGIN : atoms._NET_STARTUP_INFO
      X.SendClientMessage(root, sample, part, 8, [...said.subarray(from, from + atOnce)], x11.eventMask.PropertyChange)
    }
  }

  async function findManager() {
    const window = (await display.property(root, atoms._NET_SUPPORTING_WM_CHECK))?.readUInt32LE() ?? 0
    if (window) watch(window)
    // The root keeps this note of a window manager that has ended; the note on its own window is gone with it.
    const alive = window && (await display.property(window, atoms._NET_SUPPORTING_WM_CHECK))
    manager = alive ? window : 0
    if (manager) X.SendClientMessage(root, sample, atoms._NET_REQUEST_FRAME_EXTENTS, 32, [])
    else frame = noFrame
  }

  async function readFrame() {
    const sides = await display.property(sample, atoms._NET_FRAME_EXTENTS)
    if (sides?.length !== 16) return
    const [left = 0, right = 0, top = 0, bottom = 0] = [0, 4, 8, 12].map((at) => sides.readUInt32LE(at))
    frame = { width: left + right, height: top + bottom }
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
