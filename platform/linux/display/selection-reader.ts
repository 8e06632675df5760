import x11, { type XEvent } from 'x11'
import type { Display } from './display.ts'

/** How long an owner may keep silent, in milliseconds. It may have hung, or be stopped in a debugger. */
const patience = 2000
const deleted = 1
const nothing = Buffer.alloc(0)

/** Asks a selection's owner for its data in one form: undefined when it hasn't got that, empty when it never answers. */
export function readSelection(display: Display, selection: number, target: number): Promise<Buffer | undefined> {
  const { X, root, atoms } = display
  const into = atoms._MARLZELK_DATA
  const window = X.AllocID()
  // A window of its own keeps this answer apart from all others, late ones too.
  X.CreateWindow(window, root, -1, -1, 1, 1, 0, 0, 0, 0, { eventMask: x11.eventMask.PropertyChange })

  return new Promise((settle) => {
    const pieces: Buffer[] = []
    let inPieces = false
    let limit = setTimeout(end, patience, nothing).unref()
    const off = display.on(window, hear)
    display.time().then((time) => X.ConvertSelection(window, selection, target, into, time))

    function hear({ name, property, atom, state }: XEvent) {
      if (name === 'SelectionNotify') return property ? take() : end()
      if (inPieces && name === 'PropertyNotify' && atom === into && state !== deleted) take()
    }

    /**
     * Reading a piece takes it away, which is the owner's sign to send the next; an empty one is the last. Handled in
     * the very callback: the news of the next piece may already be waiting behind this answer.
     */
    function take() {
      X.GetProperty(1, window, into, 0, 0, 0x1fffffff, (error, answer) => {
        if (error) return true
        const { type, data } = answer
        if (!inPieces && type !== atoms.INCR) return end(data)
        if (inPieces && !data.length) return end(Buffer.concat(pieces))
        if (inPieces) pieces.push(data)
        inPieces = true
        clearTimeout(limit)
        limit = setTimeout(end, patience, nothing).unref()
      })
    }

    function end(answer?: Buffer) {
      clearTimeout(limit)
      off()
      X.DestroyWindow(window)
      settle(answer)
    }
  })
}
