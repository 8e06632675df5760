import { readFileSync } from 'node:fs'
import type { Size } from '../../geometry.ts'
import type { Picture, Pictures } from '../../pictures.ts'
import { openPng, packPng, unpackPng } from './png.ts'
import { resizePixels } from './resize.ts'

const pngAddress = /^data:image\/png;base64,/i

/** Pictures are read and packed only when somebody asks for their pixels or bytes. */
export function createPictures({
  encodeJpeg,
  drawSmall,
}: {
  encodeJpeg: (png: Uint8Array, quality: number) => Promise<Uint8Array>
  /** A PNG of any picture, no wider and no higher than this. Fails for what is none. */
  drawSmall: (bytes: Uint8Array, side: number) => Promise<Uint8Array>
}): Pictures {
  const nothing = make(
    { width: 0, height: 0 },
    () => new Uint8Array(),
    () => new Uint8Array(),
  )

  return {
    read,
    async readSmall(bytes, side) {
      const own = read(bytes)
      const { width, height } = own.size()
      // A large one would keep the whole app waiting while it is unpacked here.
      if (!own.empty() && width <= side && height <= side) return own
      return drawSmall(bytes, side).then(read, () => nothing)
    },
    fromPixels,
  }

  function read(from: string | Uint8Array): Picture {
    const bytes = typeof from === 'string' ? bytesOf(from) : from
    const png = bytes && openPng(bytes)
    return png
      ? make(
          { width: png.width, height: png.height },
          () => unpackPng(png),
          () => bytes,
        )
      : nothing
  }

  function fromPixels(pixels: Uint8Array, { width, height }: Size): Picture {
    if (!width || !height || pixels.length !== width * height * 4) return nothing
    return make(
      { width, height },
      () => pixels,
      () => packPng(pixels, { width, height }),
    )
  }

  function make(size: Size, unpack: () => Uint8Array, pack: () => Uint8Array): Picture {
    let unpacked: Uint8Array | undefined
    let packed: Uint8Array | undefined
    const empty = size.width === 0
    const pixels = () => {
      unpacked ??= unpack()
      return unpacked
    }
    const png = () => {
      packed ??= pack()
      return packed
    }
    return {
      empty: () => empty,
      size: () => size,
      resize(target) {
        const whole = { width: Math.round(target.width), height: Math.round(target.height) }
        if (empty || whole.width < 1 || whole.height < 1) return nothing
        if (whole.width === size.width && whole.height === size.height) return fromPixels(pixels(), size)
        return fromPixels(resizePixels(pixels(), size, whole), whole)
      },
      pixels,
      png,
      jpeg: async (quality) => (empty ? new Uint8Array() : encodeJpeg(png(), quality)),
      dataUrl: () => `data:image/png;base64,${Buffer.from(png()).toString('base64')}`,
    }
  }
}

function bytesOf(from: string) {
  if (from.startsWith('data:')) return pngAddress.test(from) ? Buffer.from(from.slice(22), 'base64') : undefined
  try {
    return readFileSync(from)
  } catch {
    return undefined
  }
}
