import type { Display } from './display.ts'

/** In its first moments, in milliseconds, nobody has gone to a dialog by themselves. */
const justThere = 1000
/** On the way from one window to another, they are in none for so long at most. */
const between = 100
const asPerson = 2
const remove = 0

interface Dialog {
  since: number
  readonly over: number
  readonly awaited: boolean
  from?: number
}

/**
 * Knows which window the person is in, of whatever app. A dialog that came up elsewhere takes the keyboard from there: it
 * goes back, and the dialog waits on the screen.
 */
export function createKeyboardKeeper({ X, root, atoms, on, property, time }: Display) {
  let [active, former, since] = [0, 0, 0]
  const dialogs = new Map<number, Dialog>()

  on(root, ({ name, atom }) => {
    if (name === 'PropertyNotify' && atom === atoms._NET_ACTIVE_WINDOW) look()
  })
  look()

  async function look() {
    const now = (await property(root, atoms._NET_ACTIVE_WINDOW))?.readUInt32LE() ?? 0
    if (now !== active) {
      if (active || performance.now() - since > between) former = active
      active = now
      since = performance.now()
    }
    await giveBack()
  }

  async function giveBack() {
    const dialog = dialogs.get(active)
    if (!dialog || performance.now() - dialog.since > justThere) return
    // It can take the keyboard a second time.
    dialog.from ??= former
    const isOver = dialog.from === dialog.over
    if (!dialog.from || (isOver && dialog.awaited)) return
    // Otherwise whatever its window gets goes to the dialog.
    if (isOver) X.SendClientMessage(root, active, atoms._NET_WM_STATE, 32, [remove, atoms._NET_WM_STATE_MODAL])
    X.SendClientMessage(root, dialog.from, atoms._NET_ACTIVE_WINDOW, 32, [asPerson, await time()])
  }

  /** Its first moments begin as it shows, and a busy window manager takes seconds to get to that. */
  function watch(id: number, dialog: Dialog) {
    const off = on(id, ({ name }) => {
      if (!['MapNotify', 'UnmapNotify', 'DestroyNotify'].includes(name)) return
      off()
      if (name === 'MapNotify') dialog.since = performance.now()
    })
    return dialog
  }

  return {
    /**
     * `over` is the window that it belongs to. It is awaited there unless another page of that window has the keyboard,
     * such as one that lies over the page that it is for.
     */
    opened(dialog: number, over: number, awaited: boolean) {
      if (!dialogs.has(dialog)) dialogs.set(dialog, watch(dialog, { since: performance.now(), over, awaited }))
      void giveBack()
    },
    closed: (dialog: number) => void dialogs.delete(dialog),
  }
}
