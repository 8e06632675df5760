import * as v from 'valibot'
import type { Page } from '../../../platform/pages.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { lenient } from '../../ground/forms.ts'

const RATIO_READ_MS = 500

const number = lenient(v.pipe(v.number(), v.finite()))
const clipForm = v.object({ x: v.number(), y: v.number(), width: v.number(), height: v.number(), scale: number })
const wishForm = v.object({
  format: lenient(v.string()),
  quality: number,
  clip: lenient(clipForm),
  captureBeyondViewport: lenient(v.boolean()),
})
const viewForm = v.fallback(v.object({ clientWidth: number, clientHeight: number, pageX: number, pageY: number }), {})
const metricsForm = v.object({ cssVisualViewport: viewForm, visualViewport: viewForm })
const ratioForm = v.object({ result: v.object({ value: v.pipe(v.number(), v.gtValue(0)) }) })

/** Whether a window is there to be seen. */
export function windowDraws(window: AppWindow | undefined): boolean {
  if (!window?.alive()) return false
  const { visible, minimised } = window.state()
  return visible && !minimised
}

/**
 * A picture of a page whose window isn't there to be seen, as the debugging protocol would have answered: as large as on a
 * screen of the page's own scale, whatever that of the window's screen is.
 */
export async function captureUndrawn(page: Page, params: object = {}, clock: Clock = realClock) {
  const { clip, format, quality, captureBeyondViewport } = v.parse(wishForm, params)
  if (captureBeyondViewport) {
    throw new Error(
      'A whole-page screenshot needs the browser shown in the app window. Take a screenshot of the visible part instead.',
    )
  }
  const { cssVisualViewport: view, visualViewport } = v.parse(
    metricsForm,
    await page.debug.command('Page.getLayoutMetrics'),
  )
  const { clientWidth = 0, clientHeight = 0, pageX = 0, pageY = 0 } = view
  const ratio =
    (await readRatio(page, clock)) ?? ((clientWidth && (visualViewport.clientWidth ?? 0) / clientWidth) || 1)
  const region = clip
    ? {
        x: Math.round(clip.x - pageX),
        y: Math.round(clip.y - pageY),
        width: Math.max(Math.round(clip.width), 1),
        height: Math.max(Math.round(clip.height), 1),
      }
    : { x: 0, y: 0, width: Math.round(clientWidth), height: Math.round(clientHeight) }

  const taken = await page.capture(clip && region)
  if (taken.empty()) throw new Error('The page did not draw, so no screenshot was taken.')
  const scale = clip?.scale && clip.scale > 0 ? clip.scale : 1
  const length = (side: number) => Math.max(Math.round(side * scale * ratio), 1)
  const wanted = { width: length(region.width), height: length(region.height) }
  const has = taken.size()
  const isRight = !region.width || !region.height || (has.width === wanted.width && has.height === wanted.height)
  const picture = isRight ? taken : taken.resize(wanted)
  const bytes =
    format === 'jpeg' ? await picture.jpeg(Math.min(Math.max(Math.round(quality || 80), 1), 100)) : picture.png()
  return { data: Buffer.from(bytes).toString('base64') }
}

/** As the page has it. One that is busy doesn't say. */
async function readRatio({ debug }: Page, clock: Clock): Promise<number | undefined> {
  const late = Promise.withResolvers<undefined>()
  const stopTimer = clock.after(RATIO_READ_MS, () => late.resolve(undefined))
  const params = { expression: 'window.devicePixelRatio', returnByValue: true }
  const asked = debug.command('Runtime.evaluate', params).catch(() => undefined)
  const answer = await Promise.race([asked, late.promise])
  stopTimer()
  return v.is(ratioForm, answer) ? answer.result.value : undefined
}
