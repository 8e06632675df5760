import * as v from 'valibot'
import { cleaner, fittingEntries, lenient, whole } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { localDay } from '../../ground/local-day.ts'
import { APP_CATEGORIES, type Category } from './categories.ts'
import type { DesktopEvent, Shares } from './observed-window.ts'

const LONGEST_ERROR = 300

const exactlyTrue = v.pipe(
  v.unknown(),
  v.transform((value) => value === true),
)
const seconds = v.pipe(v.number(), v.finite(), v.gtValue(0))
const isCategory = (word: string): word is Category => (APP_CATEGORIES as readonly string[]).includes(word)
const saved = cleaner(
  v.object({
    enabled: v.optional(exactlyTrue, false),
    paused: v.optional(exactlyTrue, false),
    lastSentAt: lenient(v.pipe(v.number(), v.finite())),
    lastError: lenient(v.pipe(v.string(), v.minLength(1), v.transform(cutError))),
    today: lenient(
      v.object({
        date: v.string(),
        windows: v.fallback(whole(1, Number.MAX_SAFE_INTEGER), 0),
        activeS: v.fallback(seconds, 0),
        categories: fittingEntries(seconds, isCategory),
      }),
    ),
  }),
)

/** What is kept between launches: the person's choice, and how the learning service took what it was told. */
export interface ObservationState {
  readonly enabled: boolean
  /** The learning service wants nothing for now. */
  readonly paused: boolean
  readonly lastSentAt?: number | undefined
  readonly lastError?: string | undefined
  /** What was taken on one day. */
  readonly today?: Tally | undefined
}

interface Tally {
  readonly date: string
  readonly windows: number
  readonly activeS: number
  /** Seconds. */
  readonly categories: Shares
}

export function readState({ read }: Pick<JsonFile, 'read'>): ObservationState {
  const off = { enabled: false, paused: false }
  try {
    return saved(read()) ?? off
  } catch {
    return off
  }
}

/** As it is written: a pause only while there is one. */
export const toSave = ({ enabled, paused, ...rest }: ObservationState) => ({
  enabled,
  ...(paused && { paused }),
  ...rest,
})

export function cutError(text: string): string {
  return text.slice(0, LONGEST_ERROR)
}

/** A window counts for the day on which it was taken. */
export function withTaken(before: Tally | undefined, { context }: DesktopEvent, now: number): Tally {
  const { active_s: active, app_share: shares } = context.desktop
  const { windows, activeS, categories, date } = tallyOf(before, now)
  const more = APP_CATEGORIES.flatMap((category) => {
    const share = shares[category]
    return share ? [[category, (categories[category] ?? 0) + active * share]] : []
  })
  return {
    date,
    windows: windows + 1,
    activeS: activeS + active,
    categories: { ...categories, ...Object.fromEntries(more) },
  }
}

/** Today's tally in minutes, for the page. */
export function todayInMinutes(tally: Tally | undefined, now: number) {
  const { windows, activeS, categories } = tallyOf(tally, now)
  const inMinutes = Object.entries(categories).map(([category, s]) => [category, minutes(s)])
  return { windows, activeMinutes: minutes(activeS), categories: Object.fromEntries(inMinutes) as Shares }
}

function tallyOf(tally: Tally | undefined, now: number): Tally {
  const date = localDay(new Date(now))
  return tally?.date === date ? tally : { date, windows: 0, activeS: 0, categories: {} }
}

const minutes = (seconds: number) => Math.round(seconds / 6) / 10
