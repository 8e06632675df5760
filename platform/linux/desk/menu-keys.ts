import type { XEvent } from 'x11'
import type { Off } from '../../events.ts'
import type { Display } from '../display/display.ts'

/** A key as menus know it: its name, such as "Enter", or else all that it can type, in every layout the person has. */
export type MenuKey = string | readonly string[]

const [now, async, granted] = [0, 1, 0]
/** Whoever has the keyboard, such as the shortcut that opened the menu, lets go of it within milliseconds. */
const [tries, pause] = [50, 10]

/**
 * Hands a menu every key while it is open, as native menus do it: the window under it stays the active one and never
 * hears of a change. A key that was already down chooses nothing; held arrows go on.
 */
export function grabKeys(display: Display, run: (key: MenuKey) => void): Off {
  const { X, root, ask, onAny } = display
  const keyboard = readKeyboard(display)
  let open = true
  let released: XEvent | undefined
  const off = onAny(async (event) => {
    if (event.name === 'KeyRelease') released = event
    if (event.name !== 'KeyPress') return
    // A held key is released and pressed anew within the same millisecond.
    const held = released?.keycode === event.keycode && released.time === event.time
    const key = (await keyboard)(event.keycode)
    if (open && key && (!held || key.includes('Arrow'))) run(key)
  })
  take(tries)
  return () => {
    open = false
    off()
    X.UngrabKeyboard(now)
  }

  async function take(left: number) {
    if (!open || !left) return
    const answer = await ask<number>((done) => X.GrabKeyboard(root, 0, now, async, async, done)).catch(() => undefined)
    if (answer !== granted) setTimeout(take, pause, left - 1).unref()
  }
}

/** Tells the keys of the person's keyboard by X's numbers for them. */
export async function readKeyboard({ X, ask }: Display): Promise<(code: number) => MenuKey | undefined> {
  const { min_keycode: first, max_keycode: last } = X.display
  const symbols = await ask<number[][]>((done) => X.GetKeyboardMapping(first, last - first + 1, done)).catch(() => [])
  return (code) => keyOf(symbols[code - first] ?? [])
}

const names: Readonly<Record<number, string>> = {
  ...{ 65293: 'Enter', 65421: 'Enter', 65307: 'Escape', 65289: 'Tab', 32: ' ', 65479: 'F10', 65513: 'Alt' },
  ...{ 65361: 'ArrowLeft', 65362: 'ArrowUp', 65363: 'ArrowRight', 65364: 'ArrowDown', 65360: 'Home', 65367: 'End' },
  ...{ 65430: 'ArrowLeft', 65431: 'ArrowUp', 65432: 'ArrowRight', 65433: 'ArrowDown', 65429: 'Home', 65436: 'End' },
}

/** From the symbols that X has for a key, for each layout and with Shift. */
function keyOf(symbols: readonly number[]): MenuKey | undefined {
  const name = names[symbols[0] ?? 0]
  if (name) return name
  const typed = new Set(symbols.map((symbol) => letterOf(symbol).toLowerCase()).filter(Boolean))
  return typed.size ? [...typed] : undefined
}

/** X numbers the letters of its older scripts by these character sets, a page of 256 for each. */
const scripts: Readonly<Record<number, string>> = {
  ...{ 0: 'latin1', 1: 'iso-8859-2', 2: 'iso-8859-3', 3: 'iso-8859-4', 5: 'iso-8859-6', 6: 'koi8-u' },
  ...{ 7: 'iso-8859-7', 12: 'iso-8859-8', 13: 'windows-874' },
}
/** Newer letters are their code point and this; beyond them lie the keys of special keyboards, such as for volume. */
const byCodePoint = 0x1000000
const lastCodePoint = 0x10ffff

function letterOf(symbol: number): string {
  const codePoint = symbol - byCodePoint
  if (codePoint > 0) return codePoint > lastCodePoint ? '' : String.fromCodePoint(codePoint)
  const script = scripts[symbol >> 8]
  const code = symbol & 0xff
  return script && code > 0x20 ? new TextDecoder(script).decode(Uint8Array.of(code)) : ''
}
