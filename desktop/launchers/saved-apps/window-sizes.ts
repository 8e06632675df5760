import * as v from 'valibot'
import type { Size } from '../../../platform/geometry.ts'
import { validAppId } from '../../app/links/app-links.ts'
import { fittingEntries } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

const FIRST: Size = { width: 1100, height: 760 }
export const LEAST: Size = { width: 420, height: 360 }
const SIZES_KEPT = 100

const length = v.pipe(v.number(), v.finite())
const sizes = fittingEntries(v.object({ width: length, height: length }), validAppId)

/** The size that an app's window opens at: as it last was, as far as the screens there are now have room for it. */
export function openingSize(saved: Size | undefined, workAreas: readonly Size[]): Size {
  const most = (side: 'width' | 'height') =>
    workAreas.length > 0 ? Math.max(LEAST[side], ...workAreas.map((area) => area[side])) : Number.POSITIVE_INFINITY
  const fit = (side: 'width' | 'height') =>
    Math.round(Math.min(saved ? Math.max(saved[side], LEAST[side]) : FIRST[side], most(side)))
  return { width: fit('width'), height: fit('height') }
}

/** The size of each app's window, the one that changed last at the end. */
export function createWindowSizes({ file, log }: { file: JsonFile; log: Log }) {
  function read() {
    try {
      return v.parse(sizes, file.read())
    } catch {
      return {} // Missing or damaged: windows open as they did first.
    }
  }
  return {
    get: (id: string): Size | undefined => read()[id],
    set(id: string, { width, height }: Size) {
      const { [id]: _, ...others } = read()
      const latest = [
        ...Object.entries(others),
        [id, { width: Math.round(width), height: Math.round(height) }] as const,
      ]
      try {
        file.write(Object.fromEntries(latest.slice(-SIZES_KEPT)))
      } catch (error) {
        log(`app window size save failed: ${reasonOf(error)}`)
      }
    },
  }
}
export type WindowSizes = ReturnType<typeof createWindowSizes>
