import x11, { type XEvent } from 'x11'
import type { Display } from './display.ts'

/** One form in which the data is offered, by the target atoms that ask for it. */
interface Form {
  readonly targets: readonly number[]
  readonly bytes: Buffer
}

export interface SelectionOwner {
  /** Takes the selection over. Fails when another app was quicker. */
  offer(forms: readonly Form[]): Promise<void>
  /** What is on offer, until another app takes the selection. */
  offered(): readonly Form[]
  /** Leaves the data with the desktop's clipboard manager, if there is one, so that it outlives the app. */
  handOver(): Promise<void>
}

/** Larger data goes piece by piece: one request can't carry more than 256 kB. */
const pieceSize = 128 * 1024
const handOverLimit = 2000
const deleted = 1

/** Answers other apps that ask for what was copied here. */
export function createSelectionOwner({ display, selection }: { display: Display; selection: number }): SelectionOwner {
  const { X, root, atoms } = display
  const window = X.AllocID()
  let forms: readonly Form[] = []
  let since = 0
  X.CreateWindow(window, root, -1, -1, 1, 1, 0, 0, 0, 0, {})
  display.on(window, (event) => {
    if (event.name === 'SelectionRequest') answer(event)
    if (event.name === 'SelectionClear') forms = []
  })

  return {
    async offer(next) {
      since = await display.time()
      X.SetSelectionOwner(window, selection, since)
      const owner = await display.ask<number>((done) => X.GetSelectionOwner(selection, done))
      if (owner !== window) throw new Error('Another app holds the clipboard.')
      forms = next
    },
    offered: () => forms,
    async handOver() {
      const manager = await display.ask<number>((done) => X.GetSelectionOwner(atoms.CLIPBOARD_MANAGER, done))
      if (!forms.length || !manager) return
      const time = await display.time()
      display.setNumbers(
        window,
        atoms._MARLZELK_DATA,
        X.atoms.ATOM,
        forms.flatMap(({ targets }) => targets),
      )
      const saved = new Promise<void>((settle) => {
        const limit = setTimeout(settle, handOverLimit)
        const off = display.on(window, ({ name }) => {
          if (name !== 'SelectionNotify') return
          clearTimeout(limit)
          off()
          settle()
        })
      })
      X.ConvertSelection(window, atoms.CLIPBOARD_MANAGER, atoms.SAVE_TARGETS, atoms._MARLZELK_DATA, time)
      await saved
    },
  }

  async function answer({ requestor, target, property, time }: XEvent) {
    const into = property || target // some old apps name no property
    const given = target === atoms.MULTIPLE ? await giveEach(requestor, into) : give(requestor, target, into)
    X.SendEvent(requestor, 0, 0, {
      name: 'SelectionNotify',
      time,
      requestor,
      selection,
      target,
      property: given ? into : 0,
    })
  }

  /** Pairs of a form and where to put it; a pair that can't be served is struck out. */
  async function giveEach(requestor: number, list: number): Promise<boolean> {
    const pairs = await display.property(requestor, list)
    if (!pairs) return false
    for (let at = 0; at + 8 <= pairs.length; at += 8) {
      if (!give(requestor, pairs.readUInt32LE(at), pairs.readUInt32LE(at + 4))) pairs.writeUInt32LE(0, at + 4)
    }
    X.ChangeProperty(0, requestor, list, await display.atom('ATOM_PAIR'), 32, pairs)
    return true
  }

  function give(requestor: number, target: number, into: number): boolean {
    if (target === atoms.TARGETS) {
      const targets = [atoms.TARGETS, atoms.TIMESTAMP, atoms.MULTIPLE, ...forms.flatMap((form) => form.targets)]
      display.setNumbers(requestor, into, X.atoms.ATOM, targets)
      return true
    }
    if (target === atoms.TIMESTAMP) {
      display.setNumbers(requestor, into, X.atoms.INTEGER, [since])
      return true
    }
    const form = forms.find(({ targets }) => targets.includes(target))
    if (!form) return false
    if (form.bytes.length > pieceSize) giveInPieces(requestor, target, into, form.bytes)
    else X.ChangeProperty(0, requestor, into, target, 8, form.bytes)
    return true
  }

  /** The asking app deletes each piece once it has read it; an empty one ends the data. */
  function giveInPieces(requestor: number, target: number, into: number, bytes: Buffer) {
    const { PropertyChange, StructureNotify } = x11.eventMask
    let sent = 0
    X.ChangeWindowAttributes(requestor, { eventMask: PropertyChange | StructureNotify })
    const off = display.on(requestor, ({ name, atom, state }) => {
      if (name === 'DestroyNotify') return off()
      if (name !== 'PropertyNotify' || atom !== into || state !== deleted) return
      const piece = bytes.subarray(sent, sent + pieceSize)
      X.ChangeProperty(0, requestor, into, target, 8, piece)
      sent += piece.length
      if (!piece.length) off()
    })
    display.setNumbers(requestor, into, atoms.INCR, [bytes.length])
  }
}
