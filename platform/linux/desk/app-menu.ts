import type { MenuItem, MenuRole } from '../../desk.ts'
import type { Focused } from '../../menu-roles.ts'
import type { Page } from '../../pages.ts'
import type { AppWindow, Windows } from '../../windows.ts'
import { chordOf } from './accelerators.ts'
import { acceleratorOf } from './menu-rows.ts'
import type { Menus } from './menus.ts'

/** The engine itself does these to texts when their usual keys are pressed. */
const byEngine: readonly (MenuRole | undefined)[] = [
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'pasteAndMatchStyle',
  'selectAll',
]

/** The app's own menu. It has no bar: Alt or F10 opens it over a window, and its keys work in every window. */
export function createAppMenu({
  windows,
  menus,
  choose,
}: {
  windows: Pick<Windows, 'holding'>
  menus: Menus
  choose: (item: MenuItem, on: Focused) => void
}) {
  let items: readonly MenuItem[] = []
  let byChord = new Map<string, MenuItem>()

  return {
    set(next: readonly MenuItem[]) {
      items = next
      byChord = new Map()
      enter(next)
    },
    /** A page left these keys to the app. */
    press(page: Page, chords: readonly string[]) {
      const window = windows.holding(page)
      if (!window) return
      const item = chords.map((chord) => byChord.get(chord)).find(Boolean)
      if (item) return choose(item, { page, window })
      if (chords[0] === 'f10' && !menus.isOpen()) open({ page, window })
    },
    open,
  }

  function open(on: Focused & { readonly window: AppWindow }) {
    if (!items.length) return
    const corner = { x: 0, y: 0 }
    menus
      .open(items, { over: on.window, at: corner, byKey: true, choose: (chosen) => choose(chosen, on) })
      .catch(() => {})
  }

  /** Hidden items count too; of two with the same keys, the first. */
  function enter(list: readonly MenuItem[]) {
    for (const item of list) {
      if (item.items) enter(item.items)
      const chord = chordOf(acceleratorOf(item) ?? '')
      if (!chord || byChord.has(chord) || item.enabled === false) continue
      if (item.accelerator || !byEngine.includes(item.role)) byChord.set(chord, item)
    }
  }
}
