import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { Page } from '../../../platform/pages.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { captureUndrawn } from './browser-pane-capture.ts'

const { pictures } = createMemoryShell().shell
const view = { clientWidth: 365, clientHeight: 576, pageX: 0, pageY: 400 }

/** A page at a ratio of its own, on a screen with another. */
function page({ ratio, screen, answers = true }: { ratio: number; screen: number; answers?: boolean }) {
  const boxes: unknown[] = []
  const made = {
    debug: {
      async command(method: string) {
        if (method === 'Page.getLayoutMetrics')
          return { cssVisualViewport: view, visualViewport: { clientWidth: 365 * ratio } }
        return answers ? { result: { value: ratio } } : new Promise(() => {})
      },
    },
    async capture(box = { width: 365, height: 576 }) {
      boxes.push(box)
      const size = { width: box.width * screen, height: box.height * screen }
      return pictures.fromPixels(new Uint8Array(size.width * size.height * 4), size)
    },
  }
  return { page: made as unknown as Page, boxes }
}
const sizeOf = ({ data }: { data: string }) => Object.values(pictures.read(Buffer.from(data, 'base64')).size())

test('a picture from out of sight is as large as the page has it, whatever the screen', async () => {
  for (const [ratio, screen, size] of [
    [1, 1, [365, 576]],
    [2, 1, [730, 1152]],
    [1, 2, [365, 576]],
  ] as const)
    assert.deepEqual(sizeOf(await captureUndrawn(page({ ratio, screen }).page)), size)

  const clip = { x: 0, y: 400, width: 365, height: 576, scale: 0.5 }
  const clock = createMadeUpClock()
  const silent = page({ ratio: 2, screen: 2, answers: false })
  const taken = captureUndrawn(silent.page, { clip }, clock)
  await clock.pass(500)
  assert.deepEqual(sizeOf(await taken), [365, 576])
  assert.deepEqual(silent.boxes, [{ x: 0, y: 0, width: 365, height: 576 }])
  await assert.rejects(captureUndrawn(silent.page, { captureBeyondViewport: true }), /whole-page screenshot needs/)
})
