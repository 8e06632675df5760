import type { Off } from '../../events.ts'
import type { Display } from './display.ts'

const version = 5
/** To be told of every move, also within the area that a page named: another page may lie there. */
const everyMove = 2

/**
 * Lets other programs drop things on the pages in a window. They speak to the outermost window alone, so their messages
 * are passed on to the page under the pointer, in the window's own name, and its answers back to them.
 */
export function relayDrops(display: Display, window: number): Off {
  const { X, root, atoms } = display
  const { XdndEnter, XdndPosition, XdndLeave, XdndDrop, XdndStatus, XdndFinished, XdndTypeList } = atoms
  /** The dragging program's window, how it introduced itself, and the page that was introduced to it. */
  let drag: { source: number; hello: number[]; page: number } | undefined
  /** Each message waits for the one before it. */
  let turn = Promise.resolve()

  display.setNumbers(window, atoms.XdndAware, X.atoms.ATOM, [version])
  return display.on(window, ({ name, message_type: message, data }) => {
    if (name !== 'ClientMessage') return
    const [from = 0, ...rest] = data
    if (message === XdndStatus || message === XdndFinished) answer(message, from, rest)
    if (![XdndEnter, XdndPosition, XdndLeave, XdndDrop].includes(message)) return
    turn = turn.then(() => pass(message, from, rest)).catch(() => {})
  })

  async function pass(message: number, source: number, rest: number[]) {
    if (message === XdndEnter) {
      drag = { source, hello: rest, page: 0 }
      const types = await display.property(source, XdndTypeList)
      if (types) X.ChangeProperty(0, window, XdndTypeList, X.atoms.ATOM, 32, types)
      return
    }
    if (drag?.source !== source) return
    if (message === XdndPosition) {
      const page = await pageAt(rest[1])
      if (page !== drag.page) {
        if (drag.page) send(drag.page, XdndLeave, [0, 0, 0, 0])
        if (page) send(page, XdndEnter, drag.hello)
        drag.page = page
      }
      if (!page) return send(source, XdndStatus, [everyMove, 0, 0, 0])
    }
    if (drag.page) send(drag.page, message, rest)
    if (message === XdndLeave) drag = undefined
  }

  function answer(message: number, page: number, [flags = 0, ...rest]: number[]) {
    if (!drag || page !== drag.page) return
    if (message === XdndStatus) return send(drag.source, message, [flags | everyMove, 0, 0, rest[2] ?? 0])
    send(drag.source, message, [flags, ...rest])
    drag = undefined
  }

  async function pageAt(point = 0) {
    const [x, y] = [point >>> 16, point & 0xffff]
    const { child } = await display.ask<{ child: number }>((done) => X.TranslateCoordinates(root, window, x, y, done))
    return child
  }

  function send(to: number, message: number, rest: number[]) {
    const toItsOwner = 0
    X.SendClientMessage(to, to, message, 32, [window, ...rest], toItsOwner)
  }
}
