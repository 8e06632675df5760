import { APP_CATEGORIES, type Category } from './categories.ts'

/** How often somebody looks what the person does. */
export const SAMPLE_MS = 15_000
export const WINDOW_MS = 600_000

/** One stretch of a window. Without a category, the person was away. */
export interface Segment {
  readonly s: number
  readonly category: Category | undefined
}

export type Shares = { readonly [category in Category]?: number }

/** All that the learning service is ever told of the person's use: these numbers, the hour, and whether it is a weekend. */
export interface DesktopEvent {
  readonly kind: 'desktop_activity'
  readonly purpose: 'routine_learning'
  /** The same each time the window is offered. */
  readonly idempotency_key: string
  readonly occurred_at: string
  readonly context: {
    readonly desktop: {
      readonly window_s: number
      readonly active_s: number
      readonly idle_s: number
      /** Of the active time. */
      readonly app_share: Shares
      readonly switches: number
      /** The longest stretch in one category. */
      readonly focus_streak_s: number
    }
    readonly hour: number
    readonly weekend: boolean
  }
}

/** What a window's stretches come to, in their order. */
export function summarizeWindow(segments: readonly Segment[]): DesktopEvent['context']['desktop'] {
  const seconds = new Map<Category, number>()
  let [active, idle, switches, streak, longest] = [0, 0, 0, 0, 0]
  let previous: Category | undefined
  for (const { s, category } of segments) {
    if (category) {
      active += s
      seconds.set(category, (seconds.get(category) ?? 0) + s)
      if (previous && previous !== category) switches += 1
      streak = previous === category ? streak + s : s
      longest = Math.max(longest, streak)
    } else idle += s
    previous = category
  }
  const shares = APP_CATEGORIES.map((category) => [category, rounded((seconds.get(category) ?? 0) / active, 1_000)])
  return {
    window_s: Math.round(WINDOW_MS / 1_000),
    active_s: Math.round(active),
    idle_s: Math.round(idle),
    app_share: Object.fromEntries(shares.filter(([, share]) => Number(share) > 0)),
    switches,
    focus_streak_s: Math.round(longest),
  }
}

export function desktopEvent(start: number, segments: readonly Segment[]): DesktopEvent {
  const began = new Date(start)
  return {
    kind: 'desktop_activity',
    purpose: 'routine_learning',
    idempotency_key: `desktop:${began.toISOString()}`,
    occurred_at: new Date(start + WINDOW_MS).toISOString(),
    context: {
      desktop: summarizeWindow(segments),
      hour: rounded(began.getHours() + began.getMinutes() / 60, 100),
      weekend: [0, 6].includes(began.getDay()),
    },
  }
}

const rounded = (value: number, parts: number) => Math.round(value * parts) / parts
