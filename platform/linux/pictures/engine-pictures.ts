import type { Page } from '../../pages.ts'

/** In points. Drawn, that takes half a gigabyte of memory, and a small file can have any number. */
const largest = 2 ** 27

/** Has the engine turn one kind of picture into another, in a page that nobody sees. */
export function createEnginePictures({ openPage }: { openPage: () => Page }) {
  /** `side` is the longest that it may have, `kind` what the engine packs it as. */
  async function draw(bytes: Uint8Array, side: number, ...kind: readonly [type: string, quality?: number]) {
    const page = openPage()
    try {
      await page.load('data:text/html,')
      // The engine tells the kind of a picture from its bytes, whatever they are called.
      const packed = await page.run(`(async () => {
        const picture = new Image()
        picture.src = 'data:image/png;base64,${Buffer.from(bytes).toString('base64')}'
        await new Promise((done, fail) => Object.assign(picture, { onload: done, onerror: fail }))
        const { width, height } = picture
        if (width * height > ${largest}) throw new Error('the picture is too large')
        const scale = Math.min(1, ${side} / Math.max(width, height))
        const size = { width: Math.ceil(width * scale), height: Math.ceil(height * scale) }
        const canvas = Object.assign(document.createElement('canvas'), size)
        canvas.getContext('2d').drawImage(picture, 0, 0, size.width, size.height)
        return canvas.toDataURL(...${JSON.stringify(kind)})
      })()`)
      return Buffer.from(String(packed).split(',')[1] ?? '', 'base64')
    } finally {
      page.close()
    }
  }

  return {
    encodeJpeg: (png: Uint8Array, quality: number) => draw(png, largest, 'image/jpeg', quality / 100),
    drawSmall: (bytes: Uint8Array, side: number) => draw(bytes, side, 'image/png'),
  }
}
