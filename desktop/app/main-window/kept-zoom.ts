import * as v from 'valibot'
import type { AppWindow } from '../../../platform/windows.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

const keptForm = v.object({ zoom: v.pipe(v.number(), v.minValue(0.25), v.maxValue(5)) })

/** Whoever had the pages drawn larger finds them so in the next window, and at the next launch. */
export function keepZoom({ page }: Pick<AppWindow, 'page'>, { file, log }: { file: JsonFile; log: Log }) {
  const kept = read()
  if (kept !== 1) page.setZoom(kept)
  page.on('zoomed', () => write(page.zoom()))

  function read(): number {
    try {
      return v.parse(keptForm, file.read()).zoom
    } catch {
      return 1 // Never changed.
    }
  }
  function write(zoom: number) {
    try {
      file.write({ zoom })
    } catch (error) {
      log(`zoom not kept: ${reasonOf(error)}`)
    }
  }
}
