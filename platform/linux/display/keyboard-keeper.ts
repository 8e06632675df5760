import type { Display } from './display.ts'

/** In its first moments, in milliseconds, nobody has gone to a dialog by themselves. */
const justThere = 1000
const asPerson = 2

/**
 * Knows which window the person is in, of whatever app. A dialog that came up elsewhere takes the keyboard from there: it
 * goes back, and the dialog waits on the screen.
 */
export function createKeyboardKeeper({ X, root, atoms, on, property, time }: Display) {
  let [active, former] = [0, 0]
  const dialogs = new Map<number, { readonly since: number; readonly over: number; from?: number }>()

  on(root, ({ name, atom }) => {
    if (name === 'PropertyNotify' && atom === atoms._NET_ACTIVE_WINDOW) look()
  })
  look()

  async function look() {
    const now = (await property(root, atoms._NET_ACTIVE_WINDOW))?.readUInt32LE() ?? 0
    if (now !== active) [active, former] = [now, active]
    await giveBack()
  }

  async function giveBack() {
    const dialog = dialogs.get(active)
    if (!dialog || performance.now() - dialog.since > justThere) return
    // It can take the keyboard a second time.
    dialog.from ??= former
    if (![0, dialog.over].includes(dialog.from))
      X.SendClientMessage(root, dialog.from, atoms._NET_ACTIVE_WINDOW, 32, [asPerson, await time()])
  }

  return {
    /** `over` is the window that it belongs to. */
    opened(dialog: number, over: number) {
      if (!dialogs.has(dialog)) dialogs.set(dialog, { since: performance.now(), over })
      void giveBack()
    },
    closed: (dialog: number) => void dialogs.delete(dialog),
  }
}
