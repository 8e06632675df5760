import type { FeatureHost } from '../feature.ts'

/** For so many milliseconds after the person clicked or typed in a driven page, what happens there is their wish. */
const counts = 1000

/** Tells whether the person, and not the program that drives a page, has just used it. */
export function justUsed({ page }: FeatureHost): () => boolean {
  let usedAt = Number.NEGATIVE_INFINITY
  page.onBody(({ surface }) => {
    if (page.options.driven)
      surface.onInput(() => {
        usedAt = performance.now()
      })
  })
  return () => performance.now() - usedAt < counts
}
