import assert from 'node:assert/strict'
import { test } from 'node:test'
import { acceleratorHint, chordOf, chordsOf } from './accelerators.ts'

test('an accelerator answers the keys that type it, on every layout', () => {
  const rows: [accelerator: string, key: string, code: string, held: string, answers: boolean][] = [
    ['CmdOrCtrl+Shift+N', 'N', 'KeyN', 'ctrl shift', true],
    ['CmdOrCtrl+Shift+N', 'n', 'KeyN', 'ctrl', false],
    ['Control+N', 'т', 'KeyN', 'ctrl', true],
    ['Control+A', 'a', 'KeyQ', 'ctrl', true],
    ['Control+Q', 'a', 'KeyQ', 'ctrl', false],
    ['CmdOrCtrl+Plus', '+', 'Equal', 'ctrl shift', true],
    ['CmdOrCtrl+Plus', '+', 'NumpadAdd', 'ctrl', true],
    ['CmdOrCtrl++', '+', 'BracketRight', 'ctrl', true],
    ['CommandOrControl+=', '=', 'Equal', 'ctrl', true],
    ['CommandOrControl+=', '+', 'Equal', 'ctrl shift', false],
    ['Ctrl+Shift+,', '<', 'Comma', 'ctrl shift', true],
    ['CmdOrCtrl+0', 'à', 'Digit0', 'ctrl', true],
    ['Ctrl+/', '-', 'Slash', 'ctrl', false],
    ['Alt+F4', 'F4', 'F4', 'alt', true],
    ['F11', 'F11', 'F11', '', true],
    ['F11', 'F11', 'F11', 'shift', false],
    ['Ctrl+Alt+Esc', 'Escape', 'Escape', 'alt ctrl', true],
    ['Super+Space', ' ', 'Space', 'meta', true],
  ]
  for (const [accelerator, key, code, held, answers] of rows) {
    const found = chordsOf({
      key,
      code,
      ctrlKey: held.includes('ctrl'),
      altKey: held.includes('alt'),
      shiftKey: held.includes('shift'),
      metaKey: held.includes('meta'),
    })
    const chord = chordOf(accelerator)
    assert.equal(
      found.some((one) => one === chord),
      answers,
      `${accelerator} by ${held} ${key}`,
    )
  }
})

test('a menu shows the chord, and nothing for what is none', () => {
  const rows: [accelerator: string, hint: string][] = [
    ['Shift+CmdOrCtrl+n', 'Ctrl+Shift+N'],
    ['CommandOrControl+Plus', 'Ctrl++'],
    ['Alt+Left', 'Alt+←'],
    ['f11', 'F11'],
    ['Hyper+X', ''],
    ['Ctrl', ''],
    ['', ''],
  ]
  for (const [accelerator, hint] of rows) assert.equal(acceleratorHint(accelerator), hint, accelerator)
})
