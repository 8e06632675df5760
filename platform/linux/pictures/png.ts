// biome-ignore-all lint/style/noNonNullAssertion: every index here is worked out to lie inside its array
import { constants, crc32, deflateSync, inflateSync } from 'node:zlib'
import type { Size } from '../../geometry.ts'

const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const mostPixels = 100_000_000

/** What the file says about its picture; the pixels stay packed. */
interface PackedPng extends Size {
  readonly depth: number
  /** 0 grey, 2 colour, 3 palette, 4 grey with alpha, 6 colour with alpha. */
  readonly kind: number
  readonly palette: Uint8Array
  readonly transparency: Uint8Array
  readonly data: Uint8Array
}

const channelsOf: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }

/** Undefined for bytes that are no whole PNG, and for interlaced ones. */
export function openPng(file: Uint8Array): PackedPng | undefined {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength)
  if (!bytes.subarray(0, 8).equals(signature)) return undefined
  const parts = new Map<string, Buffer[]>()
  for (let at = 8; !parts.has('IEND'); ) {
    if (at + 12 > bytes.length) return undefined
    const end = at + 8 + bytes.readUInt32BE(at)
    if (end + 4 > bytes.length || crc32(bytes.subarray(at + 4, end)) !== bytes.readUInt32BE(end)) return undefined
    const name = bytes.toString('latin1', at + 4, at + 8)
    parts.set(name, [...(parts.get(name) ?? []), bytes.subarray(at + 8, end)])
    at = end + 4
  }
  const head = parts.get('IHDR')?.[0]
  const data = parts.get('IDAT')
  if (head?.length !== 13 || !data) return undefined
  const [width, height, depth, kind] = [head.readUInt32BE(0), head.readUInt32BE(4), head[8] ?? 0, head[9] ?? 0]
  const interlaced = head[12] !== 0
  if (!width || !height || width * height > mostPixels || interlaced) return undefined
  if (!channelsOf[kind] || ![1, 2, 4, 8, 16].includes(depth)) return undefined
  const palette = parts.get('PLTE')?.[0] ?? Buffer.alloc(0)
  const transparency = parts.get('tRNS')?.[0] ?? Buffer.alloc(0)
  return { width, height, depth, kind, palette, transparency, data: Buffer.concat(data) }
}

/** Red, green, blue and alpha, row by row. What the file cuts short stays transparent. */
export function unpackPng(png: PackedPng): Uint8Array {
  const { width, height, depth, kind, palette, transparency } = png
  const channels = channelsOf[kind] ?? 4
  const rowLength = Math.ceil((width * channels * depth) / 8)
  const rows = unfilter(inflate(png.data, (rowLength + 1) * height), rowLength, Math.ceil((channels * depth) / 8))
  if (kind === 6 && depth === 8) return rows

  const pixels = new Uint8Array(width * height * 4)
  const largest = 2 ** depth - 1
  const clear =
    kind === 3 ? [] : Array.from({ length: transparency.length >> 1 }, (_, at) => word(transparency, at * 2))
  const sample = (row: number, index: number) => {
    if (depth === 8) return rows[row + index] ?? 0
    if (depth === 16) return word(rows, row + index * 2)
    const bit = index * depth
    return ((rows[row + (bit >> 3)] ?? 0) >> (8 - depth - (bit & 7))) & largest
  }
  const byte = (value: number) => Math.round((value * 255) / largest)
  for (let y = 0, to = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, to += 4) {
      const row = y * rowLength
      const from = x * channels
      const first = sample(row, from)
      if (kind === 3) {
        pixels.set(palette.subarray(first * 3, first * 3 + 3), to)
        pixels[to + 3] = transparency[first] ?? 255
        continue
      }
      const colour = kind === 2 || kind === 6
      const green = colour ? sample(row, from + 1) : first
      const blue = colour ? sample(row, from + 2) : first
      pixels[to] = byte(first)
      pixels[to + 1] = byte(green)
      pixels[to + 2] = byte(blue)
      if (kind >= 4) pixels[to + 3] = byte(sample(row, from + channels - 1))
      else pixels[to + 3] = clear[0] === first && (!colour || (clear[1] === green && clear[2] === blue)) ? 0 : 255
    }
  }
  return pixels
}

const word = (bytes: Uint8Array, at: number) => ((bytes[at] ?? 0) << 8) | (bytes[at + 1] ?? 0)

function inflate(data: Uint8Array, length: number): Uint8Array {
  const whole = new Uint8Array(length)
  try {
    const limits = { finishFlush: constants.Z_SYNC_FLUSH, maxOutputLength: length, chunkSize: Math.max(64, length) }
    whole.set(inflateSync(data, limits))
  } catch {
    // Longer than its size allows, or no packed data at all.
  }
  return whole
}

/** Each row begins with the way its bytes were foretold from those left and above. */
function unfilter(packed: Uint8Array, rowLength: number, pixelLength: number): Uint8Array {
  const height = packed.length / (rowLength + 1)
  const rows = new Uint8Array(rowLength * height)
  for (let y = 0; y < height; y += 1) {
    const from = y * (rowLength + 1)
    const to = y * rowLength
    const way = packed[from]!
    rows.set(packed.subarray(from + 1, from + 1 + rowLength), to)
    const end = to + rowLength
    const above = (at: number) => (y > 0 ? rows[at - rowLength]! : 0)
    const before = (at: number) => (at - pixelLength >= to ? rows[at - pixelLength]! : 0)
    const corner = (at: number) => (y > 0 && at - pixelLength >= to ? rows[at - pixelLength - rowLength]! : 0)
    if (way === 1) for (let at = to + pixelLength; at < end; at += 1) rows[at]! += rows[at - pixelLength]!
    if (way === 2 && y > 0) for (let at = to; at < end; at += 1) rows[at]! += rows[at - rowLength]!
    if (way === 3) for (let at = to; at < end; at += 1) rows[at]! += (before(at) + above(at)) >> 1
    if (way === 4) for (let at = to; at < end; at += 1) rows[at]! += nearest(before(at), above(at), corner(at))
  }
  return rows
}

function nearest(left: number, up: number, corner: number) {
  const toLeft = Math.abs(up - corner)
  const toUp = Math.abs(left - corner)
  const toCorner = Math.abs(left + up - 2 * corner)
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}

export function packPng(pixels: Uint8Array, { width, height }: Size): Uint8Array {
  const rowLength = width * 4
  const rows = new Uint8Array((rowLength + 1) * height)
  for (let y = 0; y < height; y += 1) {
    const from = y * rowLength
    const to = y * (rowLength + 1)
    // Foretold from the row above, which suits windows and icons: most of their rows repeat.
    rows[to] = 2
    for (let x = 0; x < rowLength; x += 1) {
      rows[to + 1 + x] = pixels[from + x]! - (y > 0 ? pixels[from + x - rowLength]! : 0)
    }
  }
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, 0])
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  const parts = [part('IHDR', head), part('IDAT', deflateSync(rows, { level: 6 })), part('IEND', Buffer.alloc(0))]
  return Buffer.concat([signature, ...parts])
}

function part(name: string, content: Buffer) {
  const whole = Buffer.alloc(content.length + 12)
  whole.writeUInt32BE(content.length, 0)
  whole.write(name, 4, 'latin1')
  content.copy(whole, 8)
  whole.writeUInt32BE(crc32(whole.subarray(4, -4)), content.length + 8)
  return whole
}
