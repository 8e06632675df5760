import type { NativeText } from '../../../ground/words/native-text.ts'
import { farWords, type PlaceMove, wordsOf } from './place-move.ts'

/**
 * Why a move doesn't begin, or stops until the person asks again: each with its text. `far` ones tell of the end that
 * isn't this computer, which is never called by the name that other places know it by.
 */
const REFUSALS = {
  gone: { text: 'native.placeMove.refused.gone' },
  default: { text: 'native.placeMove.refused.default' },
  chief: { text: 'native.placeMove.refused.chief' },
  anotherAccount: { text: 'native.placeMove.refused.anotherAccount' },
  elsewhere: { text: 'native.placeMove.refused.elsewhere' },
  alreadyThere: { text: 'native.placeMove.refused.alreadyThere' },
  shared: { text: 'native.placeMove.refused.shared' },
  sharedHere: { text: 'native.placeMove.refused.sharedHere' },
  update: { text: 'native.placeMove.refused.update', far: true },
  changed: { text: 'native.placeMove.refused.changed', far: true },
  tooBig: { text: 'native.placeMove.refused.tooBig' },
  tooManyFiles: { text: 'native.placeMove.refused.tooManyFiles' },
  overCap: { text: 'native.placeMove.refused.overCap' },
  noRoom: { text: 'native.placeMove.refused.noRoom' },
  noRoomHere: { text: 'native.placeMove.refused.noRoomHere' },
  alreadyThereHere: { text: 'native.placeMove.refused.alreadyThereHere' },
  elsewhereHere: { text: 'native.placeMove.refused.elsewhereHere' },
  goneThere: { text: 'native.placeMove.back.gone' },
  defaultThere: { text: 'native.placeMove.back.default' },
  sharedThere: { text: 'native.placeMove.back.shared', far: true },
  updateCloud: { text: 'native.placeMove.back.updateCloud', far: true },
} as const satisfies Record<string, { readonly text: string; readonly far?: true }>
export type RefusalCode = keyof typeof REFUSALS
type Params = Readonly<Record<string, string>>

const isRefusal = (code: string | undefined): code is RefusalCode => code !== undefined && Object.hasOwn(REFUSALS, code)

/** Says a refusal in the language that the person reads now; nothing when the code is none. */
export const sayRefusal = (code: string | undefined, params: Params, t: NativeText) =>
  isRefusal(code) ? t(REFUSALS[code].text, params) : undefined

/** A move that can't be, as the person hears of it. No other try would help before something changes. */
export class MoveRefused extends Error {
  readonly final = true
  readonly code: RefusalCode
  readonly params: Record<string, string>

  constructor(code: RefusalCode, params: Record<string, string>, t: NativeText) {
    super(t(REFUSALS[code].text, params))
    this.code = code
    this.params = params
  }
}

export const refusalOf =
  (move: PlaceMove, t: NativeText) =>
  (code: RefusalCode, more: Params = {}) => {
    const words = 'far' in REFUSALS[code] ? farWords(move) : wordsOf(move)
    return new MoveRefused(code, { ...words, ...more }, t)
  }

const MB = 1024 ** 2
const GB = 1024 ** 3
/** In tenths of the bigger unit, and never as nothing. */
export const sizeText = (bytes: number) =>
  bytes >= GB ? `${Math.round((bytes / GB) * 10) / 10} GB` : `${Math.max(1, Math.round(bytes / MB))} MB`
export const countText = (count: number) => count.toLocaleString('en-US')
