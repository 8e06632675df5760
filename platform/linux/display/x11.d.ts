/** The part of the `x11` package that this folder uses; the package brings no types of its own. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events'
  import type { Socket } from 'node:net'

  type Done<Answer = void> = (error: Error | null, answer: Answer) => unknown

  interface WindowAttributes {
    backgroundPixel?: number
    backgroundPixmap?: number
    borderPixel?: number
    overrideRedirect?: boolean
    eventMask?: number
    colormap?: number
  }

  interface Geometry {
    x?: number
    y?: number
    width?: number
    height?: number
    sibling?: number
    stackMode?: number
  }

  interface Property {
    type: number
    format: number
    bytesAfter: number
    data: Buffer
  }

  export interface XEvent {
    name: string
    type: number
    seq: number
    rawData: Buffer
    /** The window that the event is about; what else there is depends on the event's name. */
    wid: number
    /** The one that a `ConfigureNotify` is about: its `wid` is the one that was asked to tell. */
    wid1: number
    event: number
    parent: number
    x: number
    y: number
    rootx: number
    rooty: number
    width: number
    height: number
    overrideRedirect: boolean
    atom: number
    state: number
    time: number
    detail: number
    keycode: number
    /** Which modifiers and which layout hold, too. */
    buttons: number
    mode: number
    message_type: number
    data: number[]
    owner: number
    requestor: number
    selection: number
    target: number
    property: number
    alarm: number
    counterValue: number
  }

  export interface XError extends Error {
    /** The X server's number; a string when the connection itself failed. */
    error?: number
    majorOpcode?: number
  }

  export interface XClient extends EventEmitter {
    readonly stream: Socket
    readonly display: { readonly min_keycode: number; readonly max_keycode: number }
    atoms: { readonly [Name in StandardAtom]: number }
    AllocID(): number
    ReleaseID(id: number): void
    require<Extension>(name: string, done: Done<Extension>): void
    terminate(): void
    sync(): Promise<void>
    InternAtom(onlyIfExists: boolean, name: string, done: Done<number>): void
    GetAtomName(atom: number, done: Done<string>): void
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      attributes: WindowAttributes,
    ): void
    ChangeWindowAttributes(window: number, attributes: WindowAttributes): void
    DestroyWindow(window: number): void
    MapWindow(window: number): void
    UnmapWindow(window: number): void
    ReparentWindow(window: number, parent: number, x: number, y: number): void
    ConfigureWindow(window: number, geometry: Geometry): void
    ClearArea(window: number, x: number, y: number, width: number, height: number, exposures: number): void
    CreatePixmap(id: number, like: number, depth: number, width: number, height: number): void
    CreateGC(id: number, like: number, values: { subwindowMode: number; graphicsExposures: number }): void
    CopyArea(
      from: number,
      to: number,
      context: number,
      fromX: number,
      fromY: number,
      toX: number,
      toY: number,
      width: number,
      height: number,
    ): void
    /** Whether what this connection has made goes with it. */
    SetCloseDownMode(mode: number): void
    KillClient(resource: number): void
    CreateColormap(id: number, window: number, visual: number, alloc: number): void
    FreeColormap(id: number): void
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      format: number,
      data: Buffer | number[],
    ): void
    DeleteProperty(window: number, name: number): void
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      done: Done<Property>,
    ): void
    GetGeometry(window: number, done: Done<Required<Geometry>>): void
    /** Its `mapState` is 2 while it is shown, and so is all that it stands in. */
    GetWindowAttributes(window: number, done: Done<{ mapState: number }>): void
    QueryTree(window: number, done: Done<{ root: number; parent: number; children: number[] }>): void
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      done: Done<{ data: Buffer }>,
    ): void
    QueryPointer(window: number, done: Done<{ child: number; rootX: number; rootY: number; keyMask: number }>): void
    /** What each button counts as. */
    GetPointerMapping(done: Done<number[]>): void
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      done: Done<{ child: number; destX: number; destY: number }>,
    ): void
    GetInputFocus(done: Done<{ focus: number; revertTo: number }>): void
    SetInputFocus(window: number, revertTo: number): void
    /** 0 when it is granted. */
    GrabKeyboard(window: number, own: number, time: number, pointer: number, keys: number, done: Done<number>): void
    UngrabKeyboard(time: number): void
    GetKeyboardMapping(first: number, count: number, done: Done<number[][]>): void
    ChangeKeyboardMapping(first: number, symbolsPerKey: number, symbols: number[]): void
    SendEvent(to: number, propagate: number, mask: number, event: object): void
    SendClientMessage(to: number, about: number, type: number, format: number, data: number[], mask?: number): void
    SetSelectionOwner(owner: number, selection: number, time: number): void
    GetSelectionOwner(selection: number, done: Done<number>): void
    ConvertSelection(requestor: number, selection: number, target: number, property: number, time: number): void
  }

  type StandardAtom =
    | 'ATOM'
    | 'CARDINAL'
    | 'INTEGER'
    | 'RESOURCE_MANAGER'
    | 'STRING'
    | 'WINDOW'
    | 'WM_CLASS'
    | 'WM_CLIENT_MACHINE'
    | 'WM_HINTS'
    | 'WM_NAME'
    | 'WM_NORMAL_HINTS'
    | 'WM_SIZE_HINTS'
    | 'WM_TRANSIENT_FOR'

  export interface XScreen {
    readonly root: number
    readonly root_depth: number
    readonly pixel_width: number
    readonly pixel_height: number
    readonly depths: { readonly [depth: number]: { readonly [visual: number]: { readonly class: number } } }
  }

  export interface XSetup {
    readonly client: XClient
    readonly screen: readonly [XScreen, ...XScreen[]]
    readonly max_request_length: number
    readonly resource_mask: number
  }

  const x11: {
    createClient(
      options: { display?: string; shm?: false },
      done: (error: Error | undefined, setup: XSetup) => void,
    ): XClient
    readonly eventMask: { readonly [Name in Mask]: number }
  }
  type Mask =
    | 'ButtonPress'
    | 'KeyPress'
    | 'StructureNotify'
    | 'SubstructureNotify'
    | 'SubstructureRedirect'
    | 'FocusChange'
    | 'PropertyChange'
    | 'VisibilityChange'
  export default x11
}
