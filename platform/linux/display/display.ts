import x11, { type XClient, type XError, type XEvent, type XScreen } from 'x11'
import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'

const atomNames = [
  'CLIPBOARD',
  'CLIPBOARD_MANAGER',
  'INCR',
  'MULTIPLE',
  'SAVE_TARGETS',
  'TARGETS',
  'TIMESTAMP',
  'UTF8_STRING',
  'WM_CHANGE_STATE',
  'WM_DELETE_WINDOW',
  'WM_PROTOCOLS',
  'WM_TAKE_FOCUS',
  'XdndAware',
  'XdndDrop',
  'XdndEnter',
  'XdndFinished',
  'XdndLeave',
  'XdndPosition',
  'XdndStatus',
  'XdndTypeList',
  '_KDE_NET_WM_DESKTOP_FILE',
  '_MARLZELK_DATA',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CURRENT_DESKTOP',
  '_NET_FRAME_EXTENTS',
  '_NET_REQUEST_FRAME_EXTENTS',
  '_NET_STARTUP_ID',
  '_NET_STARTUP_INFO',
  '_NET_STARTUP_INFO_BEGIN',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_CM_S0',
  '_NET_WM_DESKTOP',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_PID',
  '_NET_WM_PING',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_FULLSCREEN',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_MODAL',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_STATE_STICKY',
  '_NET_WM_USER_TIME',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG',
  '_NET_WM_WINDOW_TYPE_MENU',
  '_NET_WM_WINDOW_TYPE_NORMAL',
  '_NET_WM_WINDOW_TYPE_NOTIFICATION',
  '_NET_WM_WINDOW_TYPE_POPUP_MENU',
  '_NET_WM_WINDOW_TYPE_UTILITY',
  '_NET_WORKAREA',
  'image/png',
  'text/plain',
  'text/plain;charset=utf-8',
] as const

type Atoms = { readonly [Name in (typeof atomNames)[number]]: number }

/** The one connection to the X server that everything native in the app shares. */
export interface Display {
  readonly X: XClient
  readonly screen: XScreen
  readonly root: number
  readonly atoms: Atoms
  /** Whether this connection made the window. */
  owns(window: number): boolean
  /** Whether one connection made both. */
  areTogether(one: number, other: number): boolean
  atom(name: string): Promise<number>
  /** Sends a request that has an answer. */
  ask<Answer>(request: (done: (error: Error | null, answer: Answer) => unknown) => void): Promise<Answer>
  /** The property's bytes; undefined when the window has none, or is gone. */
  property(window: number, name: number): Promise<Buffer | undefined>
  /** Sets a property of 32-bit numbers. */
  setNumbers(window: number, name: number, type: number, values: readonly number[]): void
  /** A protocol extension; undefined when the server hasn't got it. */
  extension<Extension>(name: string): Promise<Extension | undefined>
  /** Events that reach this window, also those about its children. Select them first. */
  on(window: number, run: (event: XEvent) => void): Off
  /** Every event, such as those of extensions. */
  onAny(run: (event: XEvent) => void): Off
  /** The server's clock, which stamps focus requests and selections. */
  time(): Promise<number>
  /** Told once when the connection ends without `close`: nothing can be shown any more. */
  onLost(run: () => void): Off
  close(): void
}

const badWindow = 3
const badMatch = 8
const badDrawable = 9

/** Connects to the display that the environment names. */
export async function openDisplay({ log }: { log: (line: string) => void }): Promise<Display> {
  const name = process.env.DISPLAY
  if (!name) throw new Error('There is no screen to show windows on: DISPLAY is not set.')
  const setup = await connect(name)
  const X = setup.client
  // The package remembers names in one table for all connections, but each server numbers them anew.
  X.atoms = { ...X.atoms }
  const [screen] = setup.screen

  const listeners = new Map<number, Set<(event: XEvent) => void>>()
  const whole = createEmitter<{ event: XEvent; lost: undefined }>()
  let closed = false

  X.on('error', (error: XError) => {
    // Windows of the engine and of other apps can go at any moment, also while a request about them is under way.
    if (closed || [badWindow, badMatch, badDrawable].includes(error.error ?? 0)) return
    log(`X display: ${error.message} (request ${error.majorOpcode ?? 'none'})`)
  })
  X.stream.on('close', () => {
    if (closed) return
    closed = true
    whole.emit('lost', undefined)
  })
  X.on('event', (event: XEvent) => {
    whole.emit('event', event)
    for (const run of [...(listeners.get(receiver(event)) ?? [])]) run(event)
  })

  const ask: Display['ask'] = (request) =>
    new Promise((settle, fail) => {
      request((error, answer) => {
        if (error) fail(error)
        else settle(answer)
        return true
      })
    })
  const atom = (text: string) => ask<number>((done) => X.InternAtom(false, text, done))
  const ids = await Promise.all(atomNames.map(atom))
  const atoms = Object.fromEntries(atomNames.map((text, at) => [text, ids[at]])) as unknown as Atoms

  const on: Display['on'] = (window, run) => {
    const runs = listeners.get(window) ?? new Set()
    listeners.set(window, runs.add(run))
    return () => {
      runs.delete(run)
      if (!runs.size && listeners.get(window) === runs) listeners.delete(window)
    }
  }
  const clientOf = (window: number) => window & ~setup.resource_mask
  const clock = X.AllocID()
  // One client has one event mask for each window, so what anybody needs from the root is selected here.
  const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask
  X.ChangeWindowAttributes(screen.root, { eventMask: PropertyChange | StructureNotify | SubstructureNotify })
  X.CreateWindow(clock, screen.root, -1, -1, 1, 1, 0, 0, 0, 0, { eventMask: PropertyChange })

  return {
    X,
    screen,
    root: screen.root,
    atoms,
    owns: (window) => clientOf(window) === clientOf(clock),
    areTogether: (one, other) => clientOf(one) === clientOf(other),
    atom,
    ask,
    on,
    time: () =>
      new Promise((settle) => {
        const off = on(clock, ({ time }) => {
          off()
          settle(time)
        })
        X.ChangeProperty(2, clock, atoms._MARLZELK_DATA, X.atoms.CARDINAL, 32, [])
      }),
    property: (window, property) =>
      ask<{ type: number; data: Buffer }>((done) => X.GetProperty(0, window, property, 0, 0, 0x1fffffff, done)).then(
        ({ type, data }) => (type ? data : undefined),
        () => undefined,
      ),
    setNumbers: (window, property, type, values) => X.ChangeProperty(0, window, property, type, 32, [...values]),
    extension: (extension) =>
      new Promise((settle) => X.require(extension, (error, found) => settle(error ? undefined : (found as never)))),
    onAny: (run) => whole.on('event', run),
    onLost: (run) => whole.on('lost', run),
    close() {
      closed = true
      X.terminate()
    },
  }
}

/** The window that an event was sent to, which for news about a child is its parent. */
function receiver(event: XEvent): number {
  if (event.name === 'CreateNotify') return event.parent
  return event.event ?? event.owner ?? event.requestor ?? event.wid
}

function connect(name: string) {
  return new Promise<Parameters<Parameters<typeof x11.createClient>[1]>[1]>((settle, fail) => {
    const refused = (reason: string) => fail(new Error(`The screen ${name} can't be opened: ${reason}`))
    try {
      // Shared memory would pass file descriptors over the connection, which nothing here needs.
      x11
        .createClient({ display: name, shm: false }, (error, setup) => (error ? refused(error.message) : settle(setup)))
        .on('error', (error: Error) => refused(error.message))
    } catch (error) {
      refused((error as Error).message)
    }
  })
}
