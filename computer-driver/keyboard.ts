import type { Display } from '../platform/linux/display/display.ts'
import type { Hands } from './hands.ts'

interface KeyboardExtension {
  readonly UseCoreKbd: number
  GetState(device: number, done: (error: Error | null, state: KeyboardState) => void): void
  LatchLockState(
    device: number,
    affectedLocks: number,
    locks: number,
    lockGroup: number,
    group: number,
    affectedLatches: number,
    latches: number,
    latchGroup: number,
    groupLatch: number,
  ): void
}
interface KeyboardState {
  readonly group: number
  readonly lockedMods: number
}

/** A key, and the one that is held with it. */
interface Stroke {
  readonly code: number
  readonly held?: 'shift' | 'altGr' | undefined
}
type Rows = readonly (readonly number[])[]

const capsLock = 2
const holding = { shift: 0xffe1, altGr: 0xfe03 } as const
/** Older than the rule for all others. */
const named: Readonly<Record<string, number>> = { '\n': 0xff0d, '\t': 0xff09, '\b': 0xff08, '€': 0x20ac }
/** Programs read a changed key at its next press, and may be late. */
const READS_KEYS_MS = 150

/** The number by which the X server knows a letter. */
function symbolOf(letter: string): number {
  const code = letter.codePointAt(0) ?? 0
  return named[letter] ?? (code < 0x100 ? code : 0x1000000 + code)
}

/**
 * Finds a letter on the keyboard. Each row has a key's letters, with and without Shift: those of the first layout, then
 * those of the second. A key that has one layout alone has it for both.
 */
function strokeOf(symbol: number, rows: Rows, first: number, layout: number): Stroke | undefined {
  if (layout > 1) return undefined
  // Those with AltGr come last. It isn't said whose they are, where there are two layouts.
  const withAltGr = rows.every(([a, b, c = 0, d]) => c === 0 || (c === a && d === b))
  for (const [at, row] of rows.entries()) {
    const own = row.slice(layout * 2, layout * 2 + 2)
    const [plain = 0, shifted = 0] = own.some(Boolean) ? own : row
    const code = first + at
    if (plain === symbol) return { code }
    if (shifted === symbol) return { code, held: 'shift' }
    if (withAltGr && row[4] === symbol) return { code, held: 'altGr' }
  }
  return undefined
}

/** Types with the display's own test keyboard, as if somebody pressed the keys. */
export async function createKeyboard(display: Display, hands: Hands) {
  const { X, ask } = display
  const { min_keycode: first, max_keycode: last } = X.display
  const extension = await display.extension<KeyboardExtension>('xkb')
  const readRows = () => ask<number[][]>((done) => X.GetKeyboardMapping(first, last - first + 1, done))
  const readState = async () =>
    extension && (await ask<KeyboardState>((done) => extension.GetState(extension.UseCoreKbd, done)))
  const lockCaps = (on: boolean) =>
    extension?.LatchLockState(extension.UseCoreKbd, capsLock, on ? capsLock : 0, 0, 0, 0, 0, 0, 0)
  /** Keys that nobody uses. The first is never borrowed, so that no program takes it for a letter. */
  const sparesOf = (rows: Rows) => rows.flatMap((row, at) => (row.every((symbol) => symbol === 0) ? [first + at] : []))

  /** The letters of this part that no key has borrow keys that nobody uses. */
  async function typePart(letters: readonly string[], press: (stroke: Stroke) => Promise<void>) {
    const [rows, state] = [await readRows(), await readState()]
    const [, ...spare] = sparesOf(rows)
    const strokes = new Map<string, Stroke>()
    const borrowed: number[] = []
    let count = 0
    for (const letter of letters) {
      if (!strokes.has(letter)) {
        const symbol = symbolOf(letter)
        const own = strokeOf(symbol, rows, first, state?.group ?? 0)
        const code = own?.code ?? spare.pop()
        if (code === undefined) break
        if (!own) {
          borrowed.push(code)
          X.ChangeKeyboardMapping(code, 2, [symbol, symbol])
        }
        strokes.set(letter, own ?? { code })
      }
      count += 1
    }
    if (count === 0) throw new Error(`No key can be had for "${letters[0]}".`)
    try {
      for (const letter of letters.slice(0, count)) await press(strokes.get(letter) as Stroke)
    } finally {
      if (borrowed.length) {
        await new Promise((next) => setTimeout(next, READS_KEYS_MS))
        for (const code of borrowed) X.ChangeKeyboardMapping(code, 1, [0])
        await readRows()
      }
    }
    return count
  }

  return {
    /** `before` is asked before each letter, and may throw to end it. */
    async type(text: string, before: () => Promise<void>) {
      const letters = [...text.replaceAll('\r\n', '\n').replaceAll('\r', '\n')]
      // Programs read keys by the keyboard that was used last. From here on, that is the one that types.
      const [quiet] = sparesOf(await readRows())
      if (quiet) hands.tap(quiet)
      const rows = await readRows()
      const hold = (name: Stroke['held'], down: boolean) => {
        const key = name && strokeOf(holding[name], rows, first, 0)
        if (key) hands.key(key.code, down)
      }
      const hadCaps = ((await readState())?.lockedMods ?? 0) & capsLock
      if (hadCaps) lockCaps(false)
      try {
        for (let done = 0; done < letters.length; )
          done += await typePart(letters.slice(done), async (stroke) => {
            await before()
            hold(stroke.held, true)
            hands.tap(stroke.code)
            hold(stroke.held, false)
          })
      } finally {
        if (hadCaps) lockCaps(true)
      }
    },
  }
}
