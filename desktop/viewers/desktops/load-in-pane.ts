import type { Page } from '../../../platform/pages.ts'

/** Another load took its place, or the page ended it. */
export const REPLACED = -3

/** Settles once the page shows something new, also where it has gone on by itself before it was complete, or has ended. */
export async function loadInPane(page: Page, url: string) {
  let came = false
  const off = page.on('navigated', () => {
    came = true
  })
  try {
    await page.load(url)
  } catch (error) {
    if (Object(error).code !== REPLACED) throw error
    await quiet(page)
    if (page.alive() && !came) throw error
  } finally {
    off()
  }
}

async function quiet(page: Page) {
  if (!page.alive() || !page.loading()) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const offs = [page.on('stopped', resolve), page.on('destroyed', resolve)]
  await promise
  for (const off of offs) off()
}
