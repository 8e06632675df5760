import type { Page } from '../../pages.ts'

/** Has the engine pack a picture as JPEG, in a page that nobody sees. */
export function createJpegEncoder({ openPage }: { openPage: () => Page }) {
  return async (png: Uint8Array, quality: number): Promise<Uint8Array> => {
    const page = openPage()
    try {
      await page.load('data:text/html,')
      const packed = await page.run(`(async () => {
        const picture = new Image()
        picture.src = 'data:image/png;base64,${Buffer.from(png).toString('base64')}'
        await picture.decode()
        const canvas = Object.assign(document.createElement('canvas'), { width: picture.width, height: picture.height })
        canvas.getContext('2d').drawImage(picture, 0, 0)
        return canvas.toDataURL('image/jpeg', ${quality / 100})
      })()`)
      return Buffer.from(String(packed).split(',')[1] ?? '', 'base64')
    } finally {
      page.close()
    }
  }
}
