import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCodec } from './codec.ts'

const { write, read } = createCodec()

test('values arrive as they were sent', () => {
  const values = [
    [undefined, null, true, 'text', '', '~u', '~~', '\ud800', 1.5, -0, Number.NaN, Infinity, -Infinity],
    { none: undefined, nested: [{ list: [[]] }], 'a"b': 1 },
    new Uint8Array([0, 255, 126]),
  ]
  assert.deepEqual(read(write(values)), values)
  assert.deepEqual(read(write(Buffer.from('~'))), new Uint8Array([126]))
  // Some pages' libraries give everything a way of its own to become JSON.
  const text = write(values)
  Object.assign(Object.prototype, { toJSON: () => 'taken' })
  const same = write(values) === text
  Reflect.deleteProperty(Object.prototype, 'toJSON')
  assert.ok(same)
  const twice = { x: 1 }
  assert.deepEqual(read(write([twice, twice])), [twice, twice])
})

test('what is not plain is refused', () => {
  const circle: unknown[] = ['x'.repeat(1000)]
  circle.push({ circle })
  let deep = {}
  for (let i = 0; i < 100_000; i += 1) deep = { deep }
  for (const value of [
    circle,
    deep,
    new Date(),
    new Map(),
    () => {},
    1n,
    Symbol(),
    new (class {})(),
    Promise.resolve(),
  ])
    assert.throws(() => write([value]), /can't be sent|Only plain values/)
  for (const text of ['{"__proto__":{}}', '"~x1"', '"~"', '['.repeat(100_000) + ']'.repeat(100_000), '{'])
    assert.throws(() => read(text))
})
