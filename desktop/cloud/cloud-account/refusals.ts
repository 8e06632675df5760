import { CloudRequestFailure } from './service-requests.ts'

/** One thing that the service can refuse with, and what that means for the person. What a row leaves out may be anything. */
export interface Refusal<Outcome> {
  readonly status?: number | readonly number[]
  /** The service's word for it. Undefined in a list stands for none. */
  readonly code?: string | readonly (string | undefined)[]
  /** Its word for why nothing more can be added. */
  readonly blocked?: string
  /** Counts from anybody: otherwise only the service's own answer does, and no page from in between. */
  readonly fromAnybody?: true
  readonly means: Outcome
}

/** A service that doesn't have this yet. */
export const NOT_THERE = { status: [404, 405, 501], fromAnybody: true } as const

/** The sign-in is over. */
export const SIGN_IN_ENDED = { status: [401, 403], code: 'invalid_token' } as const

/** The first row that fits a failed request. */
export function refusalOf<Row extends Refusal<unknown>>(failure: unknown, rows: readonly Row[]): Row | undefined {
  if (!(failure instanceof CloudRequestFailure)) return undefined
  const { status, code, blocked, opaque } = failure
  return rows.find(
    (row) =>
      (!opaque || row.fromAnybody) &&
      (row.status === undefined || [row.status].flat().includes(status)) &&
      (row.code === undefined || [row.code].flat().some((word) => word === code)) &&
      (row.blocked === undefined || row.blocked === blocked),
  )
}
