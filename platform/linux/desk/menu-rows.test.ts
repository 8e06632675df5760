import assert from 'node:assert/strict'
import { test } from 'node:test'
import { drawRows, menuPlace, rowAfter } from './menu-rows.ts'

test('keys lead past what can’t be chosen, and round at the ends', () => {
  const rows = [
    { label: 'Undo', enabled: false },
    { label: 'Cut' },
    { kind: 'separator' as const },
    { label: 'Copy' },
    { label: 'Paste' },
    { label: 'Delete', enabled: false },
  ]
  const moves: [from: number, key: string, to: number][] = [
    [-1, 'ArrowDown', 1],
    [1, 'ArrowDown', 3],
    [4, 'ArrowDown', 1],
    [-1, 'ArrowUp', 4],
    [3, 'ArrowUp', 1],
    [1, 'ArrowUp', 4],
    [4, 'Home', 1],
    [1, 'End', 4],
    [1, 'c', 3],
    [3, 'C', 1],
    [1, 'u', -1],
    [1, 'Shift', -1],
  ]
  for (const [from, key, to] of moves) assert.equal(rowAfter(rows, from, key), to, `${key} from ${from}`)
  assert.equal(rowAfter([], -1, 'ArrowDown'), -1)
})

test('a menu opens where it was asked for, as far as the screen allows', () => {
  const free = { x: 100, y: 0, width: 1000, height: 800 }
  const size = { width: 200, height: 300 }
  const row = { x: 300, y: 700, width: 180, height: 0 }
  const cases: [name: string, from: Parameters<typeof menuPlace>[1], x: number, y: number][] = [
    ['below the point', { x: 400, y: 100 }, 400, 100],
    ['above it, when there is no room below', { x: 400, y: 700 }, 400, 400],
    ['within the right edge', { x: 1090, y: 100 }, 900, 100],
    ['beside a row', row, 480, 500],
    ['on the row’s other side at the right edge', { ...row, x: 800 }, 600, 500],
  ]
  for (const [name, from, x, y] of cases) assert.deepEqual(menuPlace(size, from, free), { x, y }, name)
  const leftward = (x: number) => menuPlace(size, { ...row, x }, free, true).x
  assert.deepEqual([leftward(400), leftward(250)], [200, 430], 'in Persian, on the left where there is room')
  assert.deepEqual(menuPlace({ width: 200, height: 800 }, { x: 400, y: 500 }, free), { x: 400, y: 0 }, 'a full screen')
})

test('names show as they are, whatever is in them', () => {
  const { text } = drawRows([{ id: '"><i>', label: '<img src=x> & “co”' }])
  assert.match(text, /&#60;img src=x&#62; &#38; “co”/)
  assert.doesNotMatch(text, /<i>|<img/)
})
