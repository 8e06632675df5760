import type { Page } from '../../../platform/pages.ts'

/**
 * Keeps a page that is on screen from its own server's address while the way there is closed: it goes on by itself, with the
 * person's sign-in, and any program of this computer can answer there meanwhile. Answers what looks again.
 */
export function holdPageWhileCutOff(
  page: Pick<Page, 'alive' | 'url' | 'keepFrom' | 'run' | 'on'>,
  isCutOff: (origin: string) => boolean,
) {
  let held: string | undefined

  function look() {
    if (!page.alive()) return
    const origin = URL.parse(page.url())?.origin ?? ''
    const next = isCutOff(origin) ? origin : undefined
    if (next === held) return
    const isBack = held === origin
    held = next
    page.keepFrom(next)
    // It needn't wait until it would try again.
    if (isBack) page.run(`dispatchEvent(new Event('online'))`).catch(() => {})
  }
  page.on('navigated', look)
  return look
}
