import * as v from 'valibot'
import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { moment } from '../clouds/forms.ts'

/** The service gives an account so many sign-in codes in ten minutes, for all of its Clouds together. */
const MOST = 10
export const CODES_COUNT_MS = 600_000
/** What the person clicks on must open, whatever works at their Clouds. */
const LEFT_FOR_CLICKS = 3

/** Who wants a code: somebody who waits at the window, or work that can wait itself. */
export type CodeFor = 'click' | 'work'

const moments = v.fallback(v.array(moment), [])
const accounts = v.record(v.string(), v.object({ given: moments, noneUntil: lenient(moment) }))
const read = cleaner(v.object({ v: v.literal(1), accounts }))
type Known = v.InferOutput<typeof accounts>[string]

/** There is no code now. Nobody was asked for one, or the service has just said so. */
class NoCodeYet extends Error {
  readonly status = 429
  /** In seconds. */
  readonly retryAfter: number

  constructor(message: string, ms: number, cause?: unknown) {
    super(message, { cause })
    this.retryAfter = Math.ceil(ms / 1_000)
  }
}

/** Counts an account's sign-in codes, from one start of the app to the next. */
export function createCodeAllowance({
  file,
  clock = dayClock,
  t,
}: {
  /** Without it, they are counted from the start of the app on. */
  readonly file?: JsonFile
  readonly clock?: Clock
  readonly t: NativeText
}) {
  const { now } = clock
  const isFresh = (at: number) => isWithin(CODES_COUNT_MS, at, now())
  let all: Readonly<Record<string, Known>> | undefined

  function known(account: string): Known {
    if (!all) {
      try {
        all = read(file?.read())?.accounts
      } catch {
        // No code was ever asked for here.
      }
    }
    const { given = [], noneUntil } = all?.[account] ?? {}
    return { given: given.filter(isFresh), noneUntil }
  }

  function note(account: string, change: Partial<Known>) {
    all = { ...all, [account]: { ...known(account), ...change } }
    const fresh = Object.entries(all).filter(([, { given, noneUntil = 0 }]) => given.some(isFresh) || noneUntil > now())
    all = Object.fromEntries(fresh)
    try {
      file?.write({ v: 1, accounts: all })
    } catch {
      // It counts for the rest of this run.
    }
  }

  function waitFor(account: string, who: CodeFor): number {
    const { given, noneUntil = 0 } = known(account)
    const most = who === 'click' ? MOST : MOST - LEFT_FOR_CLICKS
    const oldest = given.at(-most)
    const until = Math.max(noneUntil, oldest === undefined ? 0 : oldest + CODES_COUNT_MS)
    // More than that comes from a wrong clock.
    return Math.min(until - now(), CODES_COUNT_MS)
  }

  return {
    /** Asks the service for a code, unless it would give none or too few would be left. */
    async spend<Code>(account: string, who: CodeFor, ask: () => Promise<Code>): Promise<Code> {
      const ms = waitFor(account, who)
      if (ms > 0) throw new NoCodeYet(t('native.cloud.signedInOften'), ms)
      const at = now()
      // Others may ask while this one is under way.
      note(account, { given: [...known(account).given, at] })
      try {
        return await ask()
      } catch (error) {
        const { given } = known(account)
        const mine = given.indexOf(at)
        const { status, retryAfter } = Object(error)
        const limit = status === 429 ? Math.min((retryAfter || 60) * 1_000, CODES_COUNT_MS) : undefined
        note(account, {
          given: mine < 0 ? given : given.toSpliced(mine, 1),
          ...(limit !== undefined && { noneUntil: at + limit }),
        })
        throw limit === undefined ? error : new NoCodeYet(t('native.cloud.signedInOften'), limit, error)
      }
    },
  }
}
export type CodeAllowance = ReturnType<typeof createCodeAllowance>

/** How long somebody has to wait whom a limit on how often something may be asked has stopped; nothing after any other failure. */
export function waitOfLimit(error: unknown): number | undefined {
  for (let one = Object(error), depth = 0; depth < 5; one = Object(one.cause), depth += 1)
    if (one.status === 429) return (one.retryAfter || 60) * 1_000
  return undefined
}
