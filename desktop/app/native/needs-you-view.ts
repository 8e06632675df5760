import * as v from 'valibot'

export const NEEDS_YOU_ANSWERS = ['allow', 'deny', 'reply', 'close', 'open'] as const

/** One line of plain text, no longer than it may be; the stand-in where there is none. */
const line = (most: number, standIn = '') =>
  v.optional(
    v.pipe(
      v.unknown(),
      v.transform((value) => (typeof value === 'string' ? oneLine(value, most) : '') || standIn),
    ),
    '',
  )
const oneLine = (text: string, most: number) => [...text.replace(/\s+/g, ' ').trim()].slice(0, most).join('')

const answer = v.object({
  id: v.picklist(NEEDS_YOU_ANSWERS),
  label: v.pipe(
    v.string(),
    v.transform((text) => oneLine(text, 24)),
  ),
})
const isAnswer = (value: unknown) => v.is(answer, value)

const view = v.object({
  count: v.pipe(
    v.number(),
    v.integer(),
    v.minValue(1),
    v.transform((count) => Math.min(count, 999)),
  ),
  id: v.pipe(v.string(), v.minLength(1), v.maxLength(200)),
  title: line(160),
  from: line(80),
  summary: line(60),
  open: line(24, 'Open'),
  dismiss: line(24, 'Dismiss'),
  actions: v.pipe(
    v.fallback(v.array(v.unknown()), []),
    v.transform((values) => values.filter(isAnswer).slice(0, 3)),
    v.array(answer),
  ),
  theme: v.fallback(v.optional(v.picklist(['light', 'dark'])), undefined),
})

/** What waits on the person, the first thing of it in words. */
export type NeedsYouView = v.InferOutput<typeof view>
export type NeedsYouAnswer = (typeof NEEDS_YOU_ANSWERS)[number]

/** What a page sends, made fit to be shown; undefined when nothing waits. */
export function needsYouView(value: unknown): NeedsYouView | undefined {
  const read = v.safeParse(view, value)
  return read.success ? read.output : undefined
}
