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
  /** Those that the engine shows on the screen by itself: lists, pickers and hints of its pages. */
  const lists = new Set<number>()
  const events = createEmitter<{ list: undefined }>()
  const keyboard = createKeyboardKeeper(display)
  const parking = await engine.windows.parking()

  const onPress = await watchPresses({ display })
  onPress((right) => {
    const parents = new Set([display.root, ...[...caught.values()].map((surface) => surface.parent())])
    for (const parent of parents) {
      X.QueryPointer(parent, (error, at) => {
        if (error) return true
        // By now, the engine's own menu can lie over the page that it is for.
        const id = right && lists.has(at.child) ? latest : at.child
        caught.get(id)?.pressed({ x: at.rootX, y: at.rootY, right })
        return true
      })
    }
  })

  display.on(display.root, ({ name, wid }) => {
    if (name === 'UnmapNotify' || name === 'DestroyNotify') lists.delete(wid)
    const [surface] = caught.keys()
    if (name !== 'MapNotify' || !surface || !display.areTogether(wid, surface)) return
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

  function take(id: number) {
    if (caught.has(id)) return
    const surface = createEngineSurface({ display, id, parking })
    caught.set(id, surface)
    surface.onTitle(() => match(id))
    surface.onFocus((focused) => {
      if (!focused) return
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
