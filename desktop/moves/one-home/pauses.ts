import { stepAfter } from '../../ground/backoff.ts'

const MINUTE = 60_000
const COPY_RETRY_MS = [2, 5, 15, 30, 60].map((minutes) => minutes * MINUTE)
const NEWS_WAIT_MS = 5_000

/** After a failure that gave the bots back to where they were, by how many there were. */
export const copyWait = (tries: number) => stepAfter(tries, COPY_RETRY_MS)

/**
 * After a look that couldn't be finished. On a full disk, a try that can't be noted down brings the news that begins the
 * next one, and would go on without a pause.
 */
export const lookWait = (hasNews: boolean) => (hasNews ? NEWS_WAIT_MS : MINUTE)
