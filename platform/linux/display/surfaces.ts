import x11 from 'x11'
import type { Engine } from '../engine/engine.ts'
import type { Display } from './display.ts'
import { createEngineSurface, type EngineSurface } from './engine-surface.ts'
import { watchPresses } from './presses.ts'
import type { Surface, Surfaces } from './surface.ts'

/** How long the keyboard may take from a page to its dialog, in milliseconds. */
const handOver = 500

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
  const parking = await engine.windows.parking()
  const unseen = X.AllocID()
  X.CreateWindow(unseen, display.root, -10, -10, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })
  /** Which window of ours the person is in, or was last, and when they left it. */
  let used = { window: 0, left: 0 }

  const onPress = await watchPresses({ display })
  onPress(() => {
    const parents = new Set([...caught.values()].map((surface) => surface.parent()))
    for (const parent of parents) {
      X.QueryPointer(parent, (error, at) => {
        if (!error) caught.get(at.child)?.pressed()
        return true
      })
    }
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
    surface.onGone(() => caught.delete(id))
    surface.onFocus((focused) => {
      const window = surface.parent()
      if (focused) used = { window, left: Number.POSITIVE_INFINITY }
      else if (used.window === window) used = { window, left: performance.now() }
    })
    match(id)
  }

  function findPageOf(id: number) {
    const { PropertyChange, StructureNotify } = x11.eventMask
    X.ChangeWindowAttributes(id, { eventMask: PropertyChange | StructureNotify })
    const closed = Promise.withResolvers<void>()
    const off = display.on(id, ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === X.atoms.WM_TRANSIENT_FOR) findPage()
      if (name !== 'DestroyNotify') return
      closed.resolve()
      off()
    })
    // It may have said so before anybody listened.
    findPage()

    async function findPage() {
      const page = caught.get((await display.property(id, X.atoms.WM_TRANSIENT_FOR))?.readUInt32LE() ?? 0)
      if (!page) return
      page.dialogOpened(closed.promise)
      const window = page.parent()
      // It takes the keyboard, and the person may be typing elsewhere.
      if (used.window !== window || performance.now() - used.left > handOver) await holdBack(id, window)
      // It wants to stay above the page's own window, which no window manager knows.
      display.setNumbers(id, X.atoms.WM_TRANSIENT_FOR, X.atoms.WINDOW, [window])
    }
  }

  /** Keeps a dialog from the screen until the person comes to this window. */
  function holdBack(id: number, window: number) {
    // Otherwise the window manager passes the keyboard on to the page.
    X.DeleteProperty(id, X.atoms.WM_TRANSIENT_FOR)
    X.ReparentWindow(id, unseen, 0, 0)
    return new Promise<void>((there) => {
      const offs = Array.from(caught.values(), (surface) =>
        surface.onFocus((focused) => {
          if (!focused || surface.parent() !== window) return
          for (const off of offs) off()
          X.ReparentWindow(id, display.root, 0, 0)
          there()
        }),
      )
    })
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
