import type { Page } from '../../platform/pages.ts'

/** Knows the pages that have a call, which takes the microphone. */
export function createCalls() {
  const held = new Map<Page, () => void>()

  function over(page: Page) {
    held.get(page)?.()
    held.delete(page)
  }

  return {
    set(page: Page, isActive: boolean) {
      over(page)
      if (!isActive) return
      const gone = () => over(page)
      const offs = [page.on('destroyed', gone), page.on('gone', gone), page.on('navigated', gone)]
      held.set(page, () => {
        for (const off of offs) off()
      })
    },
    active: () => held.size > 0,
  }
}
