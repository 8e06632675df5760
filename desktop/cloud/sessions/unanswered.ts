import type { CloudAnswer } from './owner-session.ts'

const CAUSES_DEEP = 4

/** Whether nothing answered, as against a refusal or a fault of the app's own. */
export function unanswered(error: unknown): boolean {
  let one = error
  for (let depth = 0; depth <= CAUSES_DEEP && one instanceof Error; depth += 1) {
    const { status, own } = one as Partial<CloudAnswer>
    if (isSilence(one) || own === false || (Number.isInteger(status) && Number(status) >= 500)) return true
    one = one.cause
  }
  return false
}

/** As `fetch` fails without a connection, when that breaks, and when time is up. Mistakes of the app are TypeErrors too. */
export const isSilence = (error: unknown): boolean =>
  error instanceof Error &&
  (['TimeoutError', 'AbortError'].includes(error.name) ||
    (error instanceof TypeError && ['fetch failed', 'terminated'].includes(error.message)))
