import { packPng } from '../../platform/linux/pictures/png.ts'
import type { PhoneState } from './phone.ts'

const SIZE = { width: 1080, height: 2400 }
/** How many pixels one of a letter's is wide and high. */
const DOT = 14
const LINE = 17

/** Letters of three by five dots, a digit for each row. */
const LETTERS: Readonly<Record<string, string>> = {
  ...{ A: '25755', B: '65656', C: '34443', D: '65556', E: '74647', F: '74644', G: '34553', H: '55755', I: '72227' },
  ...{ J: '11152', K: '55655', L: '44447', M: '57755', N: '65555', O: '25552', P: '65644', Q: '25563', R: '65655' },
  ...{ S: '34216', T: '72222', U: '55557', V: '55552', W: '55775', X: '55255', Y: '55222', Z: '71247' },
  ...{ 0: '75557', 1: '26227', 2: '61247', 3: '61216', 4: '55711', 5: '74616', 6: '34757', 7: '71122', 8: '75757' },
  ...{ 9: '75716', '.': '00002', ',': '00024', '@': '75743', '-': '00700', _: '00007' },
}

/** The phone's screen: a spot wherever it was tapped, and what was typed. */
export function draw({ taps, text }: Pick<PhoneState, 'taps' | 'text'>): Uint8Array {
  const pixels = new Uint32Array(SIZE.width * SIZE.height).fill(0xff_4f_61_28)
  for (const [x, y] of taps) fill(x - 30, y - 30, 60, 0xff_4d_b8_ff)
  for (const [at, letter] of [...text].entries()) {
    const rows = LETTERS[letter.toUpperCase()] ?? '00000'
    const [left, top] = [60 + (at % LINE) * 4 * DOT, 200 + Math.floor(at / LINE) * 7 * DOT]
    for (const [row, dots] of [...rows].entries())
      for (const column of [0, 1, 2])
        if (Number(dots) & (4 >> column)) fill(left + column * DOT, top + row * DOT, DOT, 0xff_ff_ff_ff)
  }
  return packPng(new Uint8Array(pixels.buffer), SIZE)

  function fill(left: number, top: number, length: number, colour: number) {
    for (let y = Math.max(top, 0); y < Math.min(top + length, SIZE.height); y += 1)
      pixels.fill(colour, y * SIZE.width + Math.max(left, 0), y * SIZE.width + Math.min(left + length, SIZE.width))
  }
}
