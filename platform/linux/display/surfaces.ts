import x11 from 'x11'
import { createEmitter } from '../../emitter.ts'
import type { Engine } from '../engine/engine.ts'
import type { Display } from './display.ts'
import { createEngineSurface, type EngineSurface } from './engine-surface.ts'
import { createKeyboardKeeper } from './keyboard-keeper.ts'
import { watchPresses } from './presses.ts'
import type { Surface, Surfaces } from './surface.ts'

const revertToParent = 2
/** A dialog that was refused goes at once. One that prints is only hidden, until all is printed: half a second or more. */
const atOnce = 100
/** For how many milliseconds a press can still open a list where the keyboard follows late. */
const justPressed = 1000

/** The engine's windows, kept out of sight until a page claims them. */
export async function createSurfaces({
  display,
  engine,
}: {
  display: Display
  engine: Pick<Engine, 'windows' | 'onDown'>
}): Promise<Surfaces> {
  const { X, atoms } = display
  const caught = new Map<number, EngineSurface>()
  const claims = new Map<string, (surface: Surface) => void>()
  /** Each belongs to a page for good: that one may call itself whatever it likes, also what the next one is known by. */
  const claimed = new WeakSet<Surface>()
  /** By the window that they stand in: the one in which the person was last. */
  const inUse = new Map<number, number>()
  /** The one in which they were last. */
  let latest = 0
  /** The one that has the keyboard, if any, and when one was pressed. */
  let [focused, pressed] = [0, Number.NEGATIVE_INFINITY]
  /** Those that the engine shows on the screen by itself: lists, pickers and hints of its pages. */
  const lists = new Set<number>()
  const events = createEmitter<{ list: undefined }>()
  const keyboard = createKeyboardKeeper(display)
  const parking = await engine.windows.parking()

  const { onPress, onTurn, followKeys } = await watchPresses({ display })
  onPress((right) =>
    lookUnderPointer(({ child, rootX: x, rootY: y }) => {
      // By now, the engine's own menu can lie over the page that it is for.
      const id = right && lists.has(child) ? latest : child
      if (caught.has(id)) pressed = performance.now()
      caught.get(id)?.pressed({ x, y, right })
    }),
  )
  onTurn(() => lookUnderPointer(({ child }) => caught.get(child)?.turned()))

  display.on(display.root, ({ name, wid }) => {
    if (name === 'UnmapNotify' || name === 'DestroyNotify') lists.delete(wid)
    const [surface] = caught.values()
    if (name !== 'MapNotify' || !surface || !display.areTogether(wid, surface.id)) return
    void hideFromOthers(wid, surface)
    lists.add(wid)
    events.emit('list', undefined)
  })

  engine.onDown(() => claims.clear())
  engine.windows.onDialog(findPageOf)
  display.on(parking, ({ name, parent, wid }) => {
    if (name === 'ReparentNotify' && parent === parking) take(wid)
  })
  X.ChangeWindowAttributes(parking, { eventMask: x11.eventMask.SubstructureNotify })
  // The first ones can be there already.
  X.QueryTree(parking, (_, tree) => {
    for (const id of tree?.children ?? []) take(id)
    return true
  })

  return {
    onPress,
    withoutLists({ id }) {
      const close = () => {
        const window = caught.get(id)?.parent()
        // They close as their page loses the keyboard. The window gives it back at once.
        if (lists.size && window) X.SetInputFocus(window, revertToParent)
      }
      close()
      return events.on('list', close)
    },
    claim: (title) =>
      new Promise((settle) => {
        claims.set(title, settle)
        for (const id of caught.keys()) match(id)
      }),
  }

  function lookUnderPointer(run: (at: { child: number; rootX: number; rootY: number }) => void) {
    const parents = new Set([display.root, ...[...caught.values()].map((surface) => surface.parent())])
    for (const parent of parents) {
      X.QueryPointer(parent, (error, at) => {
        if (!error) run(at)
        return true
      })
    }
  }

  /** The person is in another program: one that drives a page opened this list, and it would get their next click. */
  async function hideFromOthers(list: number, { pressesTold }: Surface) {
    await pressesTold()
    if (focused || performance.now() - pressed < justPressed) return
    const kind = await display.property(list, atoms._NET_WM_WINDOW_TYPE)
    if (kind?.readUInt32LE() === atoms._NET_WM_WINDOW_TYPE_MENU) X.ReparentWindow(list, parking, 0, 0)
  }

  function take(id: number) {
    if (caught.has(id)) return
    const surface = createEngineSurface({ display, id, parking, followKeys })
    caught.set(id, surface)
    surface.onTitle(() => match(id))
    surface.onFocus((now) => {
      if (now) focused = id
      else if (focused === id) focused = 0
      if (!now) return
      inUse.set(surface.parent(), id)
      latest = id
    })
    surface.onGone(() => caught.delete(id))
    match(id)
  }

  function findPageOf(id: number) {
    const { PropertyChange, StructureNotify } = x11.eventMask
    X.ChangeWindowAttributes(id, { eventMask: PropertyChange | StructureNotify })
    const closed = Promise.withResolvers<boolean>()
    let hidden = Number.POSITIVE_INFINITY
    const off = display.on(id, ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === X.atoms.WM_TRANSIENT_FOR) findPage()
      if (name === 'UnmapNotify') hidden = performance.now()
      if (name !== 'DestroyNotify') return
      keyboard.closed(id)
      closed.resolve(performance.now() - hidden > atOnce)
      off()
    })
    // It may have said so before anybody listened.
    findPage()

    async function findPage() {
      const page = caught.get((await display.property(id, X.atoms.WM_TRANSIENT_FOR))?.readUInt32LE() ?? 0)
      if (!page) return
      page.dialogOpened(closed.promise)
      const window = page.parent()
      keyboard.opened(id, window, (inUse.get(window) ?? page.id) === page.id)
      // It wants to stay above the page's own window, which no window manager knows.
      display.setNumbers(id, X.atoms.WM_TRANSIENT_FOR, X.atoms.WINDOW, [window])
    }
  }

  async function match(id: number) {
    if (!claims.size) return
    const [title, kind] = await Promise.all(
      [atoms._NET_WM_NAME, X.atoms.WM_CLASS].map((name) => display.property(id, name)),
    )
    const names = [title?.toString(), /^127\.0\.0\.1__(.+?)\0/.exec(kind?.toString() ?? '')?.[1]]
    const name = names.find((one) => one !== undefined && claims.has(one))
    const surface = caught.get(id)
    if (!name || !surface || claimed.has(surface)) return
    claimed.add(surface)
    claims.get(name)?.(surface)
    claims.delete(name)
  }
}
