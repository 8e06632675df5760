import { hostname } from 'node:os'
import type { Box, Size } from '../../geometry.ts'
import type { Picture } from '../../pictures.ts'
import type { LinuxLauncher } from '../../windows.ts'
import type { Display } from './display.ts'

/** The name of the app's desktop file, by which docks and taskbars find its icon and group its windows. */
const desktopFile = 'com.marlzelk.app'
/** More than any window manager shows. A page can give itself megabytes, which no request to the screen holds. */
const longestTitle = 1000

export interface Looks {
  readonly title: string
  /** The native window it stands above. */
  readonly parent?: number
  readonly icon?: Picture
  readonly frameless?: boolean
  readonly floating?: boolean
  readonly neverFocused?: boolean
  /** No window manager has a say in it, so that it comes at once and over everything, a window in full screen too. */
  readonly menu?: boolean
}

/** Tells the window manager what kind of window this is. Call it before the window is first shown. */
export function introduce(display: Display, window: number, looks: Looks) {
  const { X, atoms } = display
  const text = (name: number, type: number, value: string) =>
    X.ChangeProperty(0, window, name, type, 8, Buffer.from(value))

  setTitle(display, window, looks.title)
  standUnder(display, window, { entry: desktopFile, windowClass: desktopFile, ...(looks.icon && { icon: looks.icon }) })
  text(X.atoms.WM_CLIENT_MACHINE, X.atoms.STRING, hostname())
  display.setNumbers(window, atoms._NET_WM_PID, X.atoms.CARDINAL, [process.pid])
  display.setNumbers(window, atoms.WM_PROTOCOLS, X.atoms.ATOM, [
    atoms.WM_DELETE_WINDOW,
    atoms._NET_WM_PING,
    ...(looks.neverFocused ? [] : [atoms.WM_TAKE_FOCUS]),
  ])

  const inputAndState = 1 | 2
  const normalState = 1
  // The window takes the keyboard itself when it is told to. A window manager that gives it with each click takes it from
  // the page for a moment, and a list that the click opened shuts.
  const givenKeys = 0
  display.setNumbers(window, X.atoms.WM_HINTS, X.atoms.WM_HINTS, [
    inputAndState,
    givenKeys,
    normalState,
    0,
    0,
    0,
    0,
    0,
    0,
  ])
  display.setNumbers(window, atoms._NET_WM_WINDOW_TYPE, X.atoms.ATOM, [kindOf(display, looks)])
  if (looks.parent) display.setNumbers(window, X.atoms.WM_TRANSIENT_FOR, X.atoms.WINDOW, [looks.parent])
  if (looks.frameless) display.setNumbers(window, atoms._MOTIF_WM_HINTS, atoms._MOTIF_WM_HINTS, [2, 0, 0, 0, 0])
}

/** By this, docks and taskbars find the launcher that a window belongs to. */
export function standUnder({ X, atoms }: Display, window: number, { entry, windowClass, icon }: LinuxLauncher) {
  X.ChangeProperty(0, window, X.atoms.WM_CLASS, X.atoms.STRING, 8, Buffer.from(`${entry}\0${windowClass}\0`))
  X.ChangeProperty(0, window, atoms._KDE_NET_WM_DESKTOP_FILE, atoms.UTF8_STRING, 8, Buffer.from(entry))
  // A moment later: unpacking the picture would hold up the first page.
  if (icon) setImmediate(() => X.ChangeProperty(0, window, atoms._NET_WM_ICON, X.atoms.CARDINAL, 32, iconNumbers(icon)))
}

export function setTitle({ X, atoms }: Display, window: number, title: string) {
  const text = Buffer.from(title.slice(0, longestTitle))
  X.ChangeProperty(0, window, atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, text)
  X.ChangeProperty(0, window, X.atoms.WM_NAME, atoms.UTF8_STRING, 8, text)
}

/** Sizes in pixels. Without a place the window manager finds one. */
export function setSizes(
  display: Display,
  window: number,
  { place, least, fixed }: { place?: Box; least?: Size; fixed?: Size },
) {
  const [placed, leastSize, mostSize, gravity] = [1 | 4, 16, 32, 512]
  const topLeft = 1
  const smallest = fixed ?? least
  const flags = gravity | (place ? placed : 0) | (smallest ? leastSize : 0) | (fixed ? mostSize : 0)
  display.setNumbers(window, display.X.atoms.WM_NORMAL_HINTS, display.X.atoms.WM_SIZE_HINTS, [
    ...[flags, place?.x ?? 0, place?.y ?? 0, place?.width ?? 0, place?.height ?? 0],
    ...[smallest?.width ?? 0, smallest?.height ?? 0, fixed?.width ?? 0, fixed?.height ?? 0],
    ...[0, 0, 0, 0, 0, 0, 0, 0, topLeft],
  ])
}

function kindOf({ atoms }: Display, { parent, floating, neverFocused, menu }: Looks): number {
  if (menu) return atoms._NET_WM_WINDOW_TYPE_POPUP_MENU
  if (floating) return neverFocused ? atoms._NET_WM_WINDOW_TYPE_NOTIFICATION : atoms._NET_WM_WINDOW_TYPE_UTILITY
  return parent ? atoms._NET_WM_WINDOW_TYPE_DIALOG : atoms._NET_WM_WINDOW_TYPE_NORMAL
}

const unpacked = new WeakMap<Picture, Buffer>()

/** Width, height, then each pixel as one number: alpha, red, green, blue. */
function iconNumbers(icon: Picture): Buffer {
  const known = unpacked.get(icon)
  if (known || icon.empty()) return known ?? Buffer.alloc(0)
  const largest = 128
  const full = icon.size()
  const shrink = Math.min(1, largest / Math.max(full.width, full.height))
  const size = { width: Math.round(full.width * shrink), height: Math.round(full.height * shrink) }
  const pixels = (shrink < 1 ? icon.resize(size) : icon).pixels()
  const numbers = Buffer.alloc(8 + pixels.length)
  numbers.writeUInt32LE(size.width, 0)
  numbers.writeUInt32LE(size.height, 4)
  for (let at = 0; at < pixels.length; at += 4) {
    numbers[at + 8] = pixels[at + 2] as number
    numbers[at + 9] = pixels[at + 1] as number
    numbers[at + 10] = pixels[at] as number
    numbers[at + 11] = pixels[at + 3] as number
  }
  unpacked.set(icon, numbers)
  return numbers
}
