import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { crc32, deflateSync } from 'node:zlib'
import { createPictures } from './pictures.ts'

const pictures = createPictures({
  encodeJpeg: async (png, quality) => Uint8Array.of(png.length & 255, quality),
  drawSmall: async () => assert.fail('only the engine knows such a picture'),
})

/** A PNG as another program may write it. */
function png(
  width: number,
  height: number,
  depth: number,
  kind: number,
  rows: number[],
  extra: [string, number[]][] = [],
) {
  const head = Buffer.from([0, 0, 0, width, 0, 0, 0, height, depth, kind, 0, 0, 0])
  const parts: [string, Uint8Array][] = [
    ['IHDR', head],
    ...extra.map(([name, bytes]): [string, Uint8Array] => [name, Uint8Array.from(bytes)]),
    ['IDAT', deflateSync(Uint8Array.from(rows))],
    ['IEND', new Uint8Array()],
  ]
  const packed = parts.map(([name, bytes]) => {
    const part = Buffer.alloc(bytes.length + 12)
    part.writeUInt32BE(bytes.length)
    part.write(name, 4)
    part.set(bytes, 8)
    part.writeUInt32BE(crc32(part.subarray(4, -4)), bytes.length + 8)
    return part
  })
  return Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), ...packed])
}

test('reads every kind of PNG', () => {
  const cases: [string, Uint8Array, number[]][] = [
    ['grey, 1 bit', png(3, 1, 1, 0, [0, 0b10100000]), [255, 255, 255, 255, 0, 0, 0, 255, 255, 255, 255, 255]],
    ['grey, 16 bits', png(1, 1, 16, 0, [0, 128, 128]), [128, 128, 128, 255]],
    ['grey with alpha', png(1, 1, 8, 4, [0, 9, 7]), [9, 9, 9, 7]],
    [
      'colour, one of them clear',
      png(2, 1, 8, 2, [0, 1, 2, 3, 4, 5, 6], [['tRNS', [0, 4, 0, 5, 0, 6]]]),
      [1, 2, 3, 255, 4, 5, 6, 0],
    ],
    [
      'palette, 4 bits',
      png(
        2,
        1,
        4,
        3,
        [0, 0x10],
        [
          ['PLTE', [1, 2, 3, 4, 5, 6]],
          ['tRNS', [99]],
        ],
      ),
      [4, 5, 6, 255, 1, 2, 3, 99],
    ],
    [
      'every filter',
      png(2, 5, 8, 0, [0, 10, 20, 1, 10, 10, 2, 5, 5, 3, 8, 2, 4, 1, 1]),
      [10, 20, 10, 20, 15, 25, 15, 22, 16, 23].flatMap((grey) => [grey, grey, grey, 255]),
    ],
  ]
  for (const [name, file, pixels] of cases) assert.deepEqual([...pictures.read(file).pixels()], pixels, name)
})

test('a picture comes back whole from its file, its bytes and its address', async (t) => {
  const size = { width: 7, height: 5 }
  const pixels = Uint8Array.from({ length: 140 }, (_, at) => (at * 37) % 256)
  const picture = pictures.fromPixels(pixels, size)
  const folder = mkdtempSync(join(tmpdir(), 'pictures-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'a.png')
  writeFileSync(file, picture.png())
  for (const from of [file, picture.png(), picture.dataUrl()]) {
    const back = pictures.read(from)
    assert.deepEqual(back.size(), size)
    assert.deepEqual(Buffer.from(back.pixels()), Buffer.from(pixels))
  }
  assert.equal((await picture.jpeg(80))[1], 80)
})

test('what cannot be read is an empty picture', async () => {
  const whole = pictures.fromPixels(new Uint8Array(16).fill(9), { width: 2, height: 2 }).png()
  const flipped = whole.map((byte, at) => (at === 45 ? byte ^ 1 : byte))
  const unreadable = ['/no/such/file', 'data:image/png;base64,AAAA', 'data:text/plain,x', new Uint8Array(), flipped]
  for (const from of [...unreadable, whole.subarray(0, -5)]) {
    const picture = pictures.read(from)
    assert.equal(picture.empty(), true)
    assert.deepEqual(picture.size(), { width: 0, height: 0 })
    assert.equal(picture.resize({ width: 4, height: 4 }).empty(), true)
    assert.equal((await picture.jpeg(50)).length, 0)
  }
  assert.equal(pictures.fromPixels(new Uint8Array(3), { width: 1, height: 1 }).empty(), true)
})

test('resizing averages areas, blends neighbours and keeps unseen colours out', () => {
  const grey = (...values: number[]) => Uint8Array.from(values.flatMap((value) => [value, value, value, 255]))
  const reds = (from: Uint8Array) => [...from].filter((_, at) => at % 4 === 0)
  const row = pictures.fromPixels(grey(0, 60, 120), { width: 3, height: 1 })
  assert.deepEqual(reds(row.resize({ width: 2, height: 1 }).pixels()), [20, 100])
  const pair = pictures.fromPixels(grey(0, 100), { width: 2, height: 1 })
  assert.deepEqual(reds(pair.resize({ width: 4, height: 2 }).pixels()), [0, 25, 75, 100, 0, 25, 75, 100])
  const edge = pictures.fromPixels(Uint8Array.of(200, 0, 0, 255, 0, 255, 0, 0), { width: 2, height: 1 })
  assert.deepEqual([...edge.resize({ width: 1, height: 1 }).pixels()], [200, 0, 0, 128])
})
