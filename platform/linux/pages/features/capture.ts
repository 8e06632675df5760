import type { Page } from '../../../pages.ts'
import type { Picture } from '../../../pictures.ts'
import type { Feature, FeatureHost } from '../feature.ts'

/** How long a page may take to draw itself. */
const patience = 10_000

/** Takes pictures of what the page shows, on the screen or out of sight. */
export const capture =
  ({ picture }: { picture: (png: Uint8Array) => Picture }) =>
  ({ page, living }: FeatureHost): Feature<Pick<Page, 'capture'>> => ({
    operations: {
      async capture(box) {
        living()
        const session = await page.session()
        const late = Promise.withResolvers<never>()
        const limit = setTimeout(() => late.reject(new Error('The page did not draw itself.')), patience).unref()
        const taken = async () => {
          if (!box) return session.send('Page.captureScreenshot')
          // The engine counts from the top of the document, wherever that is scrolled to.
          const { cssVisualViewport: view } = await session.send('Page.getLayoutMetrics')
          const clip = { ...box, x: box.x + view.pageX, y: box.y + view.pageY, scale: 1 }
          return session.send('Page.captureScreenshot', { clip })
        }
        try {
          const { data } = await Promise.race([taken(), late.promise])
          return picture(Buffer.from(data, 'base64'))
        } finally {
          clearTimeout(limit)
        }
      },
    },
  })
