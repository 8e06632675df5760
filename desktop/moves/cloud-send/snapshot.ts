import type { CheckStep } from './check/check.ts'
import type { PlanRow, SendSummary } from './kinds.ts'
import type { SendOutcome } from './outcome.ts'
import { differenceSignature, type SendPlan, waitingRows } from './plan.ts'
import { NO_COUNTS, type SendCounts } from './send-counts.ts'
import type { SendRecord } from './send-record.ts'

/** How the Cloud was when somebody last looked. */
type CloudSendPlace =
  | 'none'
  | 'asleep'
  | 'unreachable'
  | 'outdated'
  | 'signed-out'
  /** It is this side that didn't say what it holds. */
  | 'local-unavailable'
  | 'ready'

export interface Progress {
  readonly done: number
  readonly total: number
}

/** What is known of sends to one Cloud, without asking anybody. */
export interface CloudSendSnapshot {
  readonly cloud: CloudSendPlace
  readonly running: { readonly reason: string; readonly progress?: Progress; readonly phase?: 'chats' } | null
  readonly rows: readonly PlanRow[]
  readonly cloudOnly: SendPlan['cloudOnly']
  /** How many rows wait. */
  readonly pending: number
  /** Conversations that have still to go; nothing while nobody knows. */
  readonly chats: { readonly waiting: number } | null
  /** Names this set of differences, so that a page can close it. */
  readonly signature: string
  readonly dismissed: string
  readonly last: SendOutcome | null
  readonly whole: SendOutcome | null
  readonly arrived: SendCounts
  readonly cloudVersion: string | null
  readonly localVersion: string | null
  /** How far a check of what arrived is. */
  readonly checking: CheckStep | null
}

/** Both sides as they were last compared. */
export interface Compared {
  readonly place: CloudSendPlace
  readonly here?: SendSummary | undefined
  readonly there?: SendSummary | undefined
  readonly plan?: SendPlan | undefined
  readonly pending?: number
  readonly signature?: string
  readonly chats?: CloudSendSnapshot['chats']
}

/** A plan with what every snapshot tells of it: there is one for each step of a send. */
export const summedUp = (plan: SendPlan) => ({
  plan,
  pending: waitingRows(plan.rows).length,
  signature: differenceSignature(plan.rows),
})

export function snapshotOf(
  { place, here, there, plan, pending = 0, signature = '', chats = null }: Compared,
  {
    record,
    running,
    checking,
  }: { readonly record: SendRecord | null } & Pick<CloudSendSnapshot, 'running' | 'checking'>,
): CloudSendSnapshot {
  return {
    cloud: record ? place : 'none',
    running,
    rows: plan?.rows ?? [],
    cloudOnly: plan?.cloudOnly ?? [],
    pending,
    chats,
    signature,
    dismissed: record?.value('dismissed') ?? '',
    last: record?.value('last') ?? null,
    whole: record?.value('whole') ?? null,
    arrived: record?.value('arrived') ?? NO_COUNTS,
    cloudVersion: there?.appVersion ?? null,
    localVersion: here?.appVersion ?? null,
    checking,
  }
}
