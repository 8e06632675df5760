import type { Size } from './geometry.ts'

export interface Pictures {
  /** From a file's path, a data address or a PNG's bytes. What can't be read is an empty picture. */
  read(from: string | Uint8Array): Picture
  /** From the bytes of any kind that pages show, no wider and no higher than this. They may come from anywhere. */
  readSmall(bytes: Uint8Array, side: number): Promise<Picture>
  /** From rows of red, green, blue and alpha bytes. */
  fromPixels(pixels: Uint8Array, size: Size): Picture
}

export interface Picture {
  empty(): boolean
  size(): Size
  resize(size: Size): Picture
  /** Red, green, blue and alpha, row by row from the top left. */
  pixels(): Uint8Array
  png(): Uint8Array
  jpeg(quality: number): Promise<Uint8Array>
  dataUrl(): string
}
