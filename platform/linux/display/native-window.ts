import x11, { type XEvent } from 'x11'
import { createEmitter } from '../../emitter.ts'
import type { On } from '../../events.ts'
import type { Box, Size } from '../../geometry.ts'
import type { LinuxLauncher, WindowState } from '../../windows.ts'
import { colourOf } from './colour.ts'
import type { Display } from './display.ts'
import { relayDrops } from './drops.ts'
import { leaveStanding } from './left-standing.ts'
import { roundCorners } from './shapes.ts'
import { introduce, type Looks, setSizes, setTitle, standUnder } from './window-hints.ts'
import type { WindowManager } from './window-manager.ts'

export interface NativeWindowOptions extends Looks {
  readonly box: Size & Partial<Box>
  readonly least?: Size
  readonly colour?: string
  /** The engine paints every page on white, so all that can be seen through is what lies beyond rounded corners. */
  readonly transparent?: boolean
  /** How many pixels one of its page's is. */
  readonly enlarged?: () => number
  readonly fixedSize?: boolean
  readonly offTaskbar?: boolean
}

/** A top-level window of ours, by the rules that window managers follow. Everything is in pixels. */
export interface NativeWindow {
  readonly id: number
  state(): WindowState
  /** The frame's corner and the content's size: the same numbers that `place` takes. */
  box(which?: 'now' | 'normal'): Box
  place(box: Partial<Box>): void
  show(how?: 'focus' | 'quiet'): void
  hide(): void
  focus(): void
  set(state: 'minimised' | 'maximised' | 'full-screen' | 'normal'): void
  setTitle(text: string): void
  setColour(value: string): void
  setOffTaskbar(off: boolean): void
  standUnder(launcher: LinuxLauncher): void
  destroy(): void
  /** In place of `destroy`: it outlives this process, with a picture of what it shows now. */
  leaveStanding(): void
  readonly on: On<NativeWindowEvents>
}

interface NativeWindowEvents {
  show: undefined
  hide: undefined
  focus: undefined
  blur: undefined
  /** The keyboard is on the window itself and belongs to one of its pages. */
  keyboard: undefined
  /** The content's size, at once: `placed` follows when all of a change is known. */
  size: Size
  placed: Box
  minimise: undefined
  maximise: undefined
  restore: undefined
  /** Fills the screen, or no longer. */
  'full-screen': boolean
  /** Minimised or hidden, or no longer. */
  'in-sight': boolean
  /** The person, or the desktop, wants the window closed. */
  'close-asked': undefined
  /** The X server has let go of it. */
  gone: undefined
}

const { FocusChange, PropertyChange, StructureNotify, SubstructureNotify, SubstructureRedirect } = x11.eventMask
const cornerRadius = 18
const trueColour = 4
const opaque = 0xff000000
const everyWorkspace = 0xffffffff
const iconic = 3
const above = 0
const revertToPointer = 1
/** In milliseconds. */
const sameChange = 100

export function createNativeWindow({
  display,
  manager,
  options,
}: {
  display: Display
  manager: WindowManager
  options: NativeWindowOptions
}): NativeWindow {
  const { X, root, atoms } = display
  const events = createEmitter<NativeWindowEvents>()
  const id = X.AllocID()
  // Where windows are blended, the engine gives its own an alpha channel. In a window of ours without one, what they
  // draw now and then never reaches the screen.
  const visual = manager.blends() ? deepVisual() : 0
  const colormap = visual ? X.AllocID() : 0

  const managed = () => !options.menu && manager.there()

  let box: Box = { x: 0, y: 0, ...options.box }
  let normal = box
  let earlier = { box, left: 0 }
  /** Where a window that came up maximised goes from there. Some window managers haven't kept it. */
  let owed: Box | undefined
  /** Whether the window has a place to come back to, or the window manager is still to find one. */
  let placed = options.box.x !== undefined && options.box.y !== undefined
  let state: WindowState = { visible: false, focused: false, minimised: false, maximised: false, fullScreen: false }
  /** It was minimised, and is to show again. */
  let comesBack = false
  let offTaskbar = Boolean(options.offTaskbar)
  let told = { box, state }
  let looking = false
  let changedMeanwhile = false
  let gone = false

  open()
  introduce(display, id, options)
  const offs = [relayDrops(display, id), display.on(id, hear)]

  return {
    id,
    state: () => state,
    box: (which = 'now') => (which === 'now' ? box : normal),
    place(part) {
      box = { ...box, ...part }
      if (isNormal(state)) normal = box
      if (part.x !== undefined || part.y !== undefined) placed = true
      writeSizes()
      X.ConfigureWindow(id, part)
      if (!state.visible) look()
    },
    show(how = 'focus') {
      const quiet = how === 'quiet' || Boolean(options.neverFocused)
      if (!quiet) manager.comesForward(id)
      if (!state.visible) appear(quiet)
      else if (state.minimised) bringBack()
      if (!quiet) activate()
    },
    hide() {
      if (!state.visible) return
      comesBack = false
      announce() // so that a show and a hide at once are both heard of
      state = { ...state, visible: false, minimised: false }
      X.UnmapWindow(id)
      // A minimised window is unmapped already; this tells the window manager that it is to let go of it altogether.
      const withdrawn = { name: 'UnmapNotify', event: root, wid: id, fromConfigure: false }
      X.SendEvent(root, 0, SubstructureNotify | SubstructureRedirect, withdrawn)
      look()
    },
    focus: activate,
    set(asked) {
      comesBack = false
      if (!managed() || !state.visible) return setByHand(asked)
      if (asked === 'minimised') return tellManager(atoms.WM_CHANGE_STATE, iconic)
      if (state.minimised) bringBack()
      switchState(asked === 'full-screen', atoms._NET_WM_STATE_FULLSCREEN)
      if (asked === 'full-screen') return
      switchState(asked === 'maximised', atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT)
    },
    setTitle: (text) => setTitle(display, id, text),
    setColour(value) {
      X.ChangeWindowAttributes(id, { backgroundPixel: opaque | colourOf(value) })
      X.ClearArea(id, 0, 0, 0, 0, 0)
    },
    setOffTaskbar(value) {
      offTaskbar = value
      if (!managed() || !state.visible) return writeStates()
      switchState(value, atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER)
    },
    standUnder: (launcher) => standUnder(display, id, launcher),
    destroy: () => X.DestroyWindow(id),
    leaveStanding: () => leaveStanding(display, id, visual ? 32 : display.screen.root_depth, box),
    on: events.on,
  }

  function open() {
    if (visual) X.CreateColormap(colormap, root, visual, 0)
    X.CreateWindow(id, root, box.x, box.y, box.width, box.height, 0, visual ? 32 : 0, 0, visual, {
      backgroundPixel: opaque | colourOf(options.colour),
      eventMask: StructureNotify | FocusChange | PropertyChange,
      ...(options.menu && { overrideRedirect: true }),
      ...(visual ? { borderPixel: 0, colormap } : {}),
    })
    writeSizes()
  }

  function deepVisual() {
    const visuals = Object.entries(display.screen.depths[32] ?? {})
    return Number(visuals.find(([, { class: kind }]) => kind === trueColour)?.[0] ?? 0)
  }

  function writeSizes() {
    setSizes(display, id, {
      ...(placed ? { place: normal } : {}),
      ...(options.least ? { least: options.least } : {}),
      ...(options.fixedSize ? { fixed: box } : {}),
    })
    if (options.transparent) roundCorners(display, id, box, Math.round(cornerRadius * (options.enlarged?.() ?? 1)))
  }

  function appear(quiet: boolean) {
    announce()
    state = { ...state, visible: true }
    owed = isNormal(state) ? undefined : normal
    writeSizes()
    writeStates()
    // The window manager takes the first size it sees for the one to come back to.
    X.ConfigureWindow(id, normal)
    if (quiet) display.setNumbers(id, atoms._NET_WM_USER_TIME, X.atoms.CARDINAL, [0])
    else X.DeleteProperty(id, atoms._NET_WM_USER_TIME)
    if (options.menu) X.ConfigureWindow(id, { stackMode: above })
    X.MapWindow(id)
    if (!managed()) fitByHand()
    look()
  }

  function bringBack() {
    comesBack = managed()
    if (!managed()) state = { ...state, minimised: false }
    X.MapWindow(id)
    look()
  }

  function activate() {
    if (options.neverFocused || !state.visible) return
    if (managed()) {
      const fromApp = 1
      display.time().then((time) => tellManager(atoms._NET_ACTIVE_WINDOW, fromApp, time))
      return
    }
    if (state.minimised) bringBack()
    X.ConfigureWindow(id, { stackMode: above })
    X.SetInputFocus(id, revertToPointer)
  }

  function tellManager(message: number, ...values: number[]) {
    X.SendClientMessage(root, id, message, 32, values)
  }

  function switchState(on: boolean, first: number, second = 0) {
    const fromApp = 1
    tellManager(atoms._NET_WM_STATE, on ? 1 : 0, first, second, fromApp)
  }

  /** What the window manager reads when the window is first shown; later changes go through messages. */
  function writeStates() {
    const states = [
      ...(options.floating ? [atoms._NET_WM_STATE_ABOVE, atoms._NET_WM_STATE_STICKY] : []),
      ...(offTaskbar ? [atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER] : []),
      ...(state.maximised ? [atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT] : []),
      ...(state.fullScreen ? [atoms._NET_WM_STATE_FULLSCREEN] : []),
    ]
    display.setNumbers(id, atoms._NET_WM_STATE, X.atoms.ATOM, states)
    if (options.floating) display.setNumbers(id, atoms._NET_WM_DESKTOP, X.atoms.CARDINAL, [everyWorkspace])
  }

  /** For a window that nobody manages, or not yet. */
  function setByHand(asked: 'minimised' | 'maximised' | 'full-screen' | 'normal') {
    if (asked === 'minimised') {
      if (!state.visible) return
      state = { ...state, minimised: true }
      X.UnmapWindow(id)
      return look()
    }
    state = { ...state, minimised: false, maximised: asked === 'maximised', fullScreen: asked === 'full-screen' }
    if (state.visible) {
      X.MapWindow(id)
      fitByHand()
    }
    look()
  }

  function fitByHand() {
    const { pixel_width: width, pixel_height: height } = display.screen
    X.ConfigureWindow(id, isNormal(state) ? normal : { x: 0, y: 0, width, height })
  }

  function hear(event: XEvent) {
    if (event.name === 'FocusIn' || event.name === 'FocusOut') return hearFocus(event)
    if (event.name === 'ClientMessage') return hearMessage(event)
    if (event.name === 'ConfigureNotify') events.emit('size', { width: event.width, height: event.height })
    if (event.name === 'DestroyNotify' && event.wid === id) return end()
    // The window manager says that it is minimised before it is, and hears of no window that is to show while it still does.
    if (event.name === 'UnmapNotify' && comesBack) X.MapWindow(id)
    const told = event.name === 'PropertyNotify'
    if (!told || event.atom === atoms._NET_WM_STATE || event.atom === atoms._NET_FRAME_EXTENTS) look()
  }

  function hearFocus({ name, detail, mode }: XEvent) {
    const [grab, ungrab] = [1, 2]
    const [inferior, nonlinear, pointer] = [2, 3, 5]
    if (mode === grab || mode === ungrab || detail >= pointer) return
    const focused = name === 'FocusIn'
    const onItself = focused && [0, inferior, nonlinear].includes(detail)
    if (focused !== state.focused && (focused || detail !== inferior)) {
      state = { ...state, focused }
      events.emit(focused ? 'focus' : 'blur', undefined)
    }
    if (onItself) events.emit('keyboard', undefined)
  }

  function hearMessage({ message_type, data, rawData }: XEvent) {
    if (message_type !== atoms.WM_PROTOCOLS) return
    if (data[0] === atoms.WM_DELETE_WINDOW) events.emit('close-asked', undefined)
    if (data[0] === atoms.WM_TAKE_FOCUS && !state.focused) X.SetInputFocus(id, revertToPointer)
    if (data[0] !== atoms._NET_WM_PING) return
    const answer = Buffer.from(rawData)
    answer.writeUInt32LE(root, 4)
    X.SendEvent(root, 0, SubstructureNotify | SubstructureRedirect, answer)
  }

  function end() {
    gone = true
    for (const off of offs) off()
    if (colormap) X.FreeColormap(colormap)
    events.emit('gone', undefined)
  }

  /** Takes in what is now true of the window, all at one moment, and raises what has changed. */
  async function look() {
    if (looking) {
      changedMeanwhile = true
      return
    }
    looking = true
    const found = state.visible ? await measure().catch(() => undefined) : await undefined
    looking = false
    if (gone) return
    if (changedMeanwhile) {
      changedMeanwhile = false
      return look()
    }
    if (found && state.visible) {
      const wasNormal = isNormal(state)
      box = found.box
      state = { ...state, ...found.state }
      comesBack &&= state.minimised
      placed = true
      if (isNormal(state) && owed) giveBack(owed)
      else if (isNormal(state)) keepNormal()
      else if (wasNormal && Date.now() - earlier.left < sameChange) normal = earlier.box
    }
    announce()
  }

  function giveBack(place: Box) {
    owed = undefined
    if (place.width === box.width && place.height === box.height) return keepNormal()
    X.ConfigureWindow(id, place)
  }

  /** Some window managers resize a window first and say a moment later that this was to maximise it. */
  function keepNormal() {
    if (same(box, normal)) return
    earlier = { box: normal, left: Date.now() }
    normal = box
  }

  async function measure() {
    const [corner, size, frame, states] = await Promise.all([
      display.ask<{ destX: number; destY: number }>((done) => X.TranslateCoordinates(id, root, 0, 0, done)),
      display.ask<Size>((done) => X.GetGeometry(id, done)),
      display.property(id, atoms._NET_FRAME_EXTENTS),
      display.property(id, atoms._NET_WM_STATE),
    ])
    const [left, top] = managed() && frame?.length === 16 ? [frame.readUInt32LE(0), frame.readUInt32LE(8)] : [0, 0]
    const { width, height } = size
    return {
      box: { x: corner.destX - left, y: corner.destY - top, width, height },
      state: managed() ? managedState(numbersIn(states)) : {},
    }
  }

  function managedState(states: number[]) {
    return {
      minimised: states.includes(atoms._NET_WM_STATE_HIDDEN),
      fullScreen: states.includes(atoms._NET_WM_STATE_FULLSCREEN),
      maximised:
        states.includes(atoms._NET_WM_STATE_MAXIMIZED_HORZ) && states.includes(atoms._NET_WM_STATE_MAXIMIZED_VERT),
    }
  }

  function announce() {
    const before = told
    told = { box, state }
    if (state.visible !== before.state.visible) events.emit(state.visible ? 'show' : 'hide', undefined)
    if (state.minimised && !before.state.minimised) events.emit('minimise', undefined)
    if (state.maximised && !before.state.maximised) events.emit('maximise', undefined)
    if (isNormal(state) && !isNormal(before.state)) events.emit('restore', undefined)
    if (state.fullScreen !== before.state.fullScreen) events.emit('full-screen', state.fullScreen)
    // A menu, or what else says something beside the person's work, is drawn before it shows, and kept for the next time.
    if (!options.neverFocused && isInSight(state) !== isInSight(before.state)) events.emit('in-sight', isInSight(state))
    if (!same(box, before.box)) events.emit('placed', box)
  }
}

function isNormal({ minimised, maximised, fullScreen }: WindowState): boolean {
  return !minimised && !maximised && !fullScreen
}

const isInSight = ({ visible, minimised }: WindowState) => visible && !minimised

function same(a: Box, b: Box): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}

function numbersIn(bytes: Buffer | undefined): number[] {
  return Array.from({ length: (bytes?.length ?? 0) / 4 }, (_, at) => bytes?.readUInt32LE(at * 4) ?? 0)
}
