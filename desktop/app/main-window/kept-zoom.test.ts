import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { keepZoom } from './kept-zoom.ts'

test('pages are as large in the next window as they were in the last one', () => {
  const { windows } = createMemoryShell().shell
  let kept: unknown
  const file = {
    read: () => kept,
    write(value: unknown) {
      kept = value
    },
  }
  function open() {
    const window = windows.make({ title: '', box: { x: 0, y: 0, width: 900, height: 700 } })
    keepZoom(window, { file, log: assert.fail })
    return window
  }
  // No window closes where the app is killed.
  const zooms = [1.5, 1].map((zoom) => {
    open().page.setZoom(zoom)
    return open().page.zoom()
  })
  assert.deepEqual(zooms, [1.5, 1])

  kept = { zoom: 400 }
  assert.equal(open().page.zoom(), 1)
})
