import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { XEvent } from 'x11'
import type { Display } from '../display/display.ts'
import { grabKeys, type MenuKey } from './menu-keys.ts'

test('a menu hears letters of every layout, and a key that is held only where it moves', async () => {
  const [enter, down, letter, umlaut, console] = [8, 9, 10, 11, 12]
  const symbols = [[0xff0d], [0xff54], [0x61, 0x41, 0x6c6, 0x6e6], [0x1000105, 0x1000104, 0], [0xffc8, 0x1008fe0b]]
  let tell = (_: XEvent) => {}
  const X = {
    display: { min_keycode: 8, max_keycode: 12 },
    GetKeyboardMapping: (_first: number, _count: number, done: (error: null, rows: number[][]) => void) =>
      done(null, symbols),
    GrabKeyboard: (...given: unknown[]) => (given.at(-1) as (error: null, status: number) => void)(null, 0),
    UngrabKeyboard() {},
  }
  const display = {
    X,
    ask: (request: (done: (error: null, answer: unknown) => void) => void) =>
      new Promise((settle) => request((_, answer) => settle(answer))),
    onAny(run: typeof tell) {
      tell = run
      return () => {}
    },
  }
  const heard: MenuKey[] = []
  const off = grabKeys(display as unknown as Display, (key) => heard.push(key))
  const key = (name: string, keycode: number, time: number) => tell({ name, keycode, time } as XEvent)
  for (const held of [enter, down]) {
    key('KeyRelease', held, 5)
    key('KeyPress', held, 5)
  }
  for (const pressed of [letter, umlaut, console, enter]) key('KeyPress', pressed, 6)
  await new Promise(setImmediate)
  assert.deepEqual(heard, ['ArrowDown', ['a', 'ф'], ['ą'], 'Enter'])
  off()
})
