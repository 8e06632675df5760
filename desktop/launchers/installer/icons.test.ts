import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { icoFromPng, pngSize } from './icons.ts'
import { letterTile, tileLetter } from './letter-tile.ts'

const id = 'la_AbCdEfGhIjKlMnOp'
const { pictures } = createMemoryShell().shell
const tile = (name: string, side: number) => pictures.fromPixels(...letterTile({ id, name, side }))

test('an app without a picture gets its letter on a rounded tile', () => {
  const letters = ['élan', '  9 lives', '(Ada)', 'メモ', 'ß', 7].map(tileLetter)
  assert.deepEqual(letters, ['E', '9', undefined, undefined, undefined, undefined])
  const pixel = (name: string, side: number, at = side / 2) =>
    [...tile(name, side).pixels()].slice((at * side + at) * 4).slice(0, 4)
  assert.deepEqual(pixel('Ink', 256), [255, 255, 255, 255])
  const colour = pixel('メモ', 256)
  assert.notDeepEqual(colour, [255, 255, 255, 255])
  // Too small for a letter.
  assert.deepEqual(pixel('Ink', 16), colour)
  assert.equal(pixel('Ink', 256, 0)[3], 0)
})

test('only a PNG of a sensible size is an icon, and Windows gets it in a file of its own', () => {
  const png = Buffer.from(tile('Notes', 64).png())
  assert.deepEqual(pngSize(png), { width: 64, height: 64 })
  const wide = Buffer.from(png)
  wide.writeUInt32BE(4097, 16)
  for (const other of [wide, png.subarray(0, 32), 'x'.repeat(40), Buffer.alloc(9 * 2 ** 20, png)])
    assert.equal(pngSize(other), undefined)

  const ico = Buffer.from(icoFromPng(png))
  assert.deepEqual([...ico.subarray(0, 8)], [0, 0, 1, 0, 1, 0, 64, 64])
  assert.deepEqual([ico.readUInt32LE(14), ico.subarray(ico.readUInt32LE(18))], [png.length, png])
  assert.equal(icoFromPng(tile('Notes', 256).png())[6], 0)
  assert.throws(() => icoFromPng(Buffer.from('nope')), /not a PNG/)
})
