import { waitOfLimit } from '../../cloud/cloud-account/code-allowance.ts'
import { unanswered } from '../../cloud/sessions/unanswered.ts'
import type { SendOutcome } from '../cloud-send/outcome.ts'

/** In which a try of the move can fail. */
export const FAILURE_PHASES = ['copy', 'freeze', 'final', 'check', 'switch'] as const
export type FailurePhase = (typeof FAILURE_PHASES)[number]

/** What the move itself finds wrong. */
const OWN_CODES = ['incomplete', 'not_ready', 'other_account', 'switch_refused'] as const
const SEND_CODES = ['session', 'local', 'no_cloud', 'unreachable', 'refused'] as const
/** Why, as the hosted service hears of it. */
export const FAILURE_CODES = [
  'rate_limited',
  'unanswered',
  'session',
  'local',
  'freeze',
  'no_cloud',
  'unreachable',
  'refused',
  ...OWN_CODES,
  'error',
] as const
export type FailureCode = (typeof FAILURE_CODES)[number]

interface MoveFailure {
  readonly phase: FailurePhase
  readonly code: FailureCode
  /** In a row, this one included. */
  readonly count: number
  readonly since: number
  readonly at: number
}

interface Facts {
  readonly code: (typeof OWN_CODES)[number]
  readonly status?: number
  readonly gapKey?: string
  readonly gaps?: string
}

/** A try that the move itself calls failed, in one sentence for the person. */
export class MoveError extends Error {
  readonly code: Facts['code']
  declare readonly status?: number
  declare readonly gapKey?: string
  declare readonly gaps?: string

  constructor(message: string, { code, ...facts }: Facts) {
    super(message)
    this.code = code
    Object.assign(this, facts)
  }
}

/** Where none of their files could go, most often for want of room, the bots stay with them, and the person reads why. */
export function refuseWithoutFiles({ result }: SendOutcome) {
  const why = result.failed.find(({ key }) => key === 'files')
  if (why) throw new MoveError(why.error, { code: 'incomplete', gapKey: why.key, gaps: 'all files' })
}

export function failureCode(error: unknown, phase: FailurePhase): FailureCode {
  // Only this computer's own server is asked in it.
  if (phase === 'freeze') return 'freeze'
  const { code } = Object(error)
  const own = OWN_CODES.find((known) => known === code)
  if (own) return own
  if (waitOfLimit(error) !== undefined) return 'rate_limited'
  if (unanswered(error)) return 'unanswered'
  if (code === 'invalid') return 'refused'
  return SEND_CODES.find((known) => known === code) ?? 'error'
}

/** The record of a failure, counted on from the last one. */
export const moveFailure = (
  error: unknown,
  { phase, last, now }: { phase: FailurePhase; last: Partial<MoveFailure> | undefined; now: number },
): MoveFailure => ({
  phase,
  code: failureCode(error, phase),
  count: (last?.count ?? 0) + 1,
  since: last?.since ?? now,
  at: now,
})

const SENTENCE_MAX = 200
/** What could tell of the person, and what stands in its place. In this order. */
const PRIVATE: readonly (readonly [RegExp, string])[] = [
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what goes
  [/[\u0000-\u001f\u007f-\u009f]+/g, ' '],
  [/\bsaid:.*$/, 'said: …'],
  [/"[^"]*"|“[^”]*”|‘[^’]*’|`[^`]*`/g, '…'],
  [/(^|[\s(])'[^'\s][^']*'(?=[\s.,;:!?)]|$)/g, '$1…'],
  [/\b[a-z][a-z\d+.-]*:\/\/\S*/gi, '…'],
  [/[^\s@"'`]+@[^\s@"'`]+\.[^\s@"'`]+/g, '…'],
  [/(?:[a-z]:)?(?:[\\/][^\s\\/"'`]+){2,}[\\/]?/gi, '…'],
  [/[\w+/=-]{40,}/g, '…'],
  [/\s+/g, ' '],
]

/** A failure's sentence as it may leave this computer: without names, addresses, paths and keys. */
export function safeSentence(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const safe = PRIVATE.reduce((text, [found, instead]) => text.replace(found, instead), value).trim()
  if (safe.length <= SENTENCE_MAX) return safe || null
  return `${safe.slice(0, SENTENCE_MAX - 1).trimEnd()}…`
}
