import assert from 'node:assert/strict'
import { test } from 'node:test'
import { windowChromeOptions } from './window-chrome.ts'

test('each system has its own way to leave the window’s edge to the page', () => {
  assert.deepEqual(windowChromeOptions('darwin'), { buttonsAt: { x: 12, y: 11 } })
  assert.deepEqual(windowChromeOptions('darwin', false), { buttonsAt: { x: 16, y: 16 } })
  assert.deepEqual(windowChromeOptions('win32'), { frameless: true })
  assert.deepEqual([windowChromeOptions('win32', false), windowChromeOptions('linux')], [{}, {}])
})
