const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')
/** Its signature and its whole first part. */
const SHORTEST = 33
const MAX_ICON_BYTES = 8 * 2 ** 20
const MAX_SIDE = 4096
const ICO_HEAD = 22

/** The size of a PNG that can be an icon; nothing for all else. */
export function pngSize(bytes: unknown): { width: number; height: number } | undefined {
  if (!(bytes instanceof Uint8Array) || bytes.length < SHORTEST || bytes.length > MAX_ICON_BYTES) return undefined
  const png = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (!png.subarray(0, 8).equals(SIGNATURE) || png.toString('latin1', 12, 16) !== 'IHDR') return undefined
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)]
  const fits = (side: number) => side >= 1 && side <= MAX_SIDE
  return fits(width) && fits(height) ? { width, height } : undefined
}

/** Windows' own kind of icon file around one PNG. */
export function icoFromPng(png: Uint8Array): Uint8Array {
  const size = pngSize(png)
  if (!size) throw new Error('not a PNG')
  const head = Buffer.alloc(ICO_HEAD)
  const [icon, images, planes, bitsPerPixel] = [1, 1, 1, 32]
  head.writeUInt16LE(icon, 2)
  head.writeUInt16LE(images, 4)
  // 0 stands for 256, the most that there is.
  head.writeUInt8(size.width < 256 ? size.width : 0, 6)
  head.writeUInt8(size.height < 256 ? size.height : 0, 7)
  head.writeUInt16LE(planes, 10)
  head.writeUInt16LE(bitsPerPixel, 12)
  head.writeUInt32LE(png.length, 14)
  head.writeUInt32LE(ICO_HEAD, 18)
  return Buffer.concat([head, png])
}
