import type { SendFailure, SendOutcome } from './outcome.ts'
import { waitingRows } from './plan.ts'
import { type SendCounts, type SentCounts, sentCounts } from './send-counts.ts'
import { type CloudSendSnapshot, type Progress, snapshotOf } from './snapshot.ts'

/** What failed with one sentence. Only bots have names on a page. */
interface Failed {
  readonly bots: string[]
  skills: number
  logins: number
  secrets?: number
  settings: number
  connections: number
  onePassword: boolean
  chats: boolean
}

/** How a send ended, as pages may know it. */
interface ToldOutcome {
  readonly at: number
  readonly reason: string
  readonly failed: number
  readonly sent: SentCounts
  /** All of it failed for good: trying again can't help. */
  readonly final: boolean
  /** The person closed it. */
  readonly seen: boolean
  readonly reasons?: readonly { readonly what: Failed; readonly error: string }[]
  readonly error?: string
}

/** What this computer's page and My Cloud's are told: names of bots, and counts of everything else. */
export interface CloudSendNotice {
  readonly ready: boolean
  readonly bots: readonly string[]
  readonly updatedBots: readonly string[]
  readonly skills: number
  readonly logins: number
  readonly onePassword: boolean
  readonly settings: number
  readonly signature: string
  readonly dismissed: boolean
  readonly running: boolean
  readonly runningReason?: string
  readonly progress?: Progress
  readonly phase?: 'chats'
  readonly last: ToldOutcome | null
  readonly whole: ToldOutcome | null
  readonly arrived: SendCounts
}

/** Names a send's result, so that a page can close it. */
export const resultKey = ({ at }: Pick<SendOutcome, 'at'>) => `result:${at}`

export function sendNotice(snapshot: CloudSendSnapshot): CloudSendNotice {
  const { signature, dismissed, running, last, whole, arrived } = snapshot
  const waiting = waitingRows(snapshot.rows)
  const count = (kind: string) => waiting.filter((row) => row.kind === kind).length
  const bots = (state: string) =>
    waiting.filter((row) => row.kind === 'bot' && row.state === state).map(({ label }) => label)
  return {
    ready: snapshot.cloud === 'ready',
    bots: bots('only-here'),
    updatedBots: bots('to-update'),
    skills: count('skill'),
    logins: count('login'),
    onePassword: count('1password') > 0,
    settings: count('setting'),
    signature,
    dismissed: signature !== '' && signature === dismissed,
    running: running !== null,
    ...(running && {
      runningReason: running.reason,
      ...(running.progress && { progress: running.progress }),
      ...(running.phase && { phase: running.phase }),
    }),
    last: last && told(last, dismissed),
    whole: whole && told(whole, dismissed),
    arrived,
  }
}

const REASONS_MAX = 3

function told({ at, reason, result, error }: SendOutcome, dismissed: string): ToldOutcome {
  const { failed } = result
  const reasons = [...Map.groupBy(failed, (failure) => failure.error)].slice(0, REASONS_MAX)
  return {
    at,
    reason,
    failed: failed.length,
    sent: sentCounts(result),
    final: error === undefined && failed.length > 0 && failed.every(({ final }) => final),
    seen: dismissed === resultKey({ at }),
    ...(reasons.length && { reasons: reasons.map(([error, those]) => ({ what: countFailed(those), error })) }),
    ...(error !== undefined && { error }),
  }
}

function countFailed(failures: readonly SendFailure[]): Failed {
  const of = (kind: SendFailure['kind']) => failures.filter((failure) => failure.kind === kind)
  const secrets = of('secret').length
  return {
    bots: of('bot').map(({ label }) => label),
    skills: of('skill').length,
    logins: of('login').length,
    settings: of('setting').length,
    connections: of('connection').length,
    onePassword: of('1password').length > 0,
    chats: of('chats').length > 0,
    ...(secrets && { secrets }),
  }
}

/** What pages are told where nothing was ever sent. */
export const nothingSent = () =>
  sendNotice(snapshotOf({ place: 'none' }, { record: null, running: null, checking: null }))
