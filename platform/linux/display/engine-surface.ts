import x11, { type XEvent } from 'x11'
import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'
import type { Box } from '../../geometry.ts'
import type { Display } from './display.ts'
import { showOnly } from './shapes.ts'
import type { Input, Press, Surface } from './surface.ts'

export interface EngineSurface extends Surface {
  /** The native window it stands in. */
  parent(): number
  /** To be told of the person's presses on it. */
  pressed(press: Press): void
  /** To be told that they turned the wheel on it. */
  turned(): void
  /** To be told of a dialog for its page. */
  dialogOpened(closed: Promise<boolean>): void
  /** Told once, soon after the engine closed it. */
  onGone(run: () => void): Off
}

const { FocusChange, PropertyChange, StructureNotify } = x11.eventMask
const revertToParent = 2
const [stackAbove, stackBelow] = [0, 1]
const inferior = 2
const pointerAlone = 5
/** Of a side: no window is longer. */
const FULL = 32_767
const NO_PICTURE = 0

/** Holds one window of the engine's, parked at first, where it was put, whatever the engine or a window manager does. */
export function createEngineSurface({
  display,
  id,
  parking,
  followKeys = () => {},
}: {
  display: Display
  id: number
  parking: number
  /** Has the display tell of the keys that the person gives this window. */
  followKeys?: (window: number) => void
}): EngineSurface {
  const { X, root, atoms } = display
  const names = [atoms._NET_WM_NAME, X.atoms.WM_CLASS]
  const events = createEmitter<{
    focus: boolean
    fullScreen: boolean
    title: undefined
    press: Press
    input: Input
    chosen: undefined
    dialog: Promise<boolean>
    gone: undefined
  }>()
  const states = new Set<number>()
  let parent = parking
  let box: Box | undefined
  let focused = false
  let told = ''
  let offParent: Off | undefined
  let dialog: Promise<boolean> | undefined
  /** The next engine may give a window of its own the same number. */
  let gone = false

  X.ChangeWindowAttributes(id, {
    eventMask: StructureNotify | FocusChange | PropertyChange,
    // Until its page has painted, what is on the screen stays there, and not the engine's own light grey.
    backgroundPixmap: NO_PICTURE,
  })
  const off = display.on(id, hear)
  // No event tells of one that went, or that a window manager took, before its events were asked for.
  display.ask<{ parent: number }>((done) => X.QueryTree(id, done)).then((now) => reparented(now.parent), end)

  return {
    id,
    attach(window, at, below) {
      if (gone) return
      box = at
      moveTo(window)
      // Taken out of a window manager's frame it is left unmapped.
      X.MapWindow(id)
      if (below) X.ConfigureWindow(id, { sibling: below.id, stackMode: stackBelow })
    },
    place(at) {
      box = at
      settle()
    },
    async clip(size = { width: FULL, height: FULL }) {
      if (!gone) await showOnly(display, id, size)
    },
    focus: () => events.emit('chosen', undefined),
    takeKeyboard() {
      if (!gone) X.SetInputFocus(id, revertToParent)
    },
    feelKeyboard(now) {
      if (gone) return
      const [focusIn, focusOut, nonlinear] = [9, 10, 3]
      const event = Buffer.alloc(32)
      event.writeUInt8(now ? focusIn : focusOut, 0)
      event.writeUInt8(nonlinear, 1)
      event.writeUInt32LE(id, 4)
      // With no mask it reaches the engine alone.
      X.SendEvent(id, 0, 0, event)
    },
    raise() {
      if (!gone) X.ConfigureWindow(id, { stackMode: stackAbove })
    },
    fillsScreen: (now) => tellState(atoms._NET_WM_STATE_FULLSCREEN, now),
    inSight(now) {
      if (states.has(atoms._NET_WM_STATE_HIDDEN) === now) tellState(atoms._NET_WM_STATE_HIDDEN, !now)
    },
    park() {
      if (!gone) moveTo(parking)
    },
    onFocus: (run) => events.on('focus', run),
    onFullScreen: (run) => events.on('fullScreen', run),
    onTitle: (run) => events.on('title', run),
    onPress: (run) => events.on('press', run),
    onInput(run) {
      followKeys(id)
      return events.on('input', run)
    },
    async pressesTold() {
      // A press is told once the display has answered which button it was, and then where: what is asked third is answered
      // after that.
      for (let asked = 0; asked < 3; asked += 1) await display.ask((done) => X.QueryPointer(root, done as never))
    },
    onChosen: (run) => events.on('chosen', run),
    onGone: (run) => events.on('gone', run),
    dialog: () => dialog,
    onDialog: (run) => events.on('dialog', run),
    parent: () => parent,
    turned: () => events.emit('input', 'wheel'),
    pressed(press) {
      events.emit('input', 'mouseDown')
      events.emit('press', press)
      events.emit('chosen', undefined)
    },
    dialogOpened(closed) {
      // It can say more than once whose it is.
      if (dialog === closed) return
      dialog = closed
      events.emit('dialog', closed)
      closed.then(() => {
        if (dialog === closed) dialog = undefined
      })
    },
  }

  /** What a window manager would tell it. Also what hasn't changed: the page may have asked for something else. */
  function tellState(state: number, now: boolean) {
    if (gone) return
    if (now) states.add(state)
    else states.delete(state)
    display.setNumbers(id, atoms._NET_WM_STATE, X.atoms.ATOM, [...states])
  }

  function moveTo(window: number) {
    offParent?.()
    parent = window
    offParent = display.on(window, (event) => {
      if (event.name === 'ConfigureNotify' && event.wid === window) tellPlace()
    })
    const { x, y } = corner()
    X.ReparentWindow(id, window, x, y)
    settle()
  }

  function corner() {
    if (parent === parking || !box) return { x: 0, y: 0 }
    return { x: box.x, y: box.y }
  }

  function settle() {
    if (!box || gone) return
    X.ConfigureWindow(id, { ...corner(), width: Math.max(1, box.width), height: Math.max(1, box.height) })
    tellPlace()
  }

  /** The engine opens its own small windows, such as a list of choices, by where it believes the page to be. */
  async function tellPlace() {
    if (!box) return
    const at = await display
      .ask<{ destX: number; destY: number }>((done) => X.TranslateCoordinates(id, root, 0, 0, done))
      .catch(() => undefined)
    // The size of now: the engine would keep to an earlier one that it hears of later.
    const { width, height } = box
    const now = JSON.stringify([at, width, height])
    if (!at || now === told) return
    told = now
    X.SendEvent(id, 0, StructureNotify, {
      name: 'ConfigureNotify',
      wid: id,
      wid1: id,
      aboveSibling: 0,
      x: at.destX,
      y: at.destY,
      width,
      height,
      borderWidth: 0,
      overrideRedirect: 0,
    })
  }

  function hear(event: XEvent) {
    if (event.name === 'PropertyNotify' && names.includes(event.atom)) return events.emit('title', undefined)
    if (event.name === 'XIKeyPress') return events.emit('input', 'keyDown')
    if (event.name === 'ClientMessage') return asked(event)
    if (event.name === 'FocusIn' || event.name === 'FocusOut') return focusChanged(event)
    if (event.name === 'ReparentNotify' && event.wid === id) return reparented(event.parent)
    if (event.name === 'ConfigureNotify' && event.wid === id) return moved(event)
    if (event.name === 'DestroyNotify' && event.wid === id) end()
  }

  function end() {
    if (gone) return
    gone = true
    off()
    offParent?.()
    events.emit('gone', undefined)
  }

  /** What the engine asks of the window manager, which knows nothing of this window. */
  function asked({ message_type: message, data: [action, ...states] }: XEvent) {
    if (message !== atoms._NET_WM_STATE || !states.includes(atoms._NET_WM_STATE_FULLSCREEN)) return
    events.emit('fullScreen', action === 1)
  }

  function focusChanged({ name, detail, mode }: XEvent) {
    const byGrab = mode === 1 || mode === 2
    if (byGrab || detail === inferior || detail >= pointerAlone || focused === (name === 'FocusIn')) return
    focused = name === 'FocusIn'
    events.emit('focus', focused)
  }

  /** A page's script can move and resize its window by way of the engine. */
  function moved({ x, y, width, height, rawData }: XEvent) {
    const toldByUs = (rawData[0] ?? 0) & 0x80
    if (toldByUs || !box) return
    const at = corner()
    if (x === at.x && y === at.y && width === Math.max(1, box.width) && height === Math.max(1, box.height)) return
    told = ''
    settle()
  }

  function reparented(to: number) {
    if (to === parking) return parked()
    if (display.owns(to)) return
    // A window manager was quicker. Unmapping makes it give the window back to the root, and from there we take it.
    if (to !== root) return X.UnmapWindow(id)
    takeBack()
  }

  /** Whoever catches the engine's windows does so again when a manager puts one back, and can be later than we are. */
  async function parked() {
    if (parent === parking) return
    const now = await display.ask<{ parent: number }>((done) => X.QueryTree(id, done)).catch(() => undefined)
    if (now?.parent === parking && parent !== parking && !gone) takeBack()
  }

  function takeBack() {
    moveTo(parent)
    X.MapWindow(id)
  }
}
