import type { CheckStep } from './check/check.ts'
import type { PlanRow, SendSummary } from './kinds.ts'
import type { SendOutcome } from './outcome.ts'
import { differenceSignature, type SendPlan, waitingRows } from './plan.ts'
import { NO_COUNTS, type SendCounts } from './send-counts.ts'
import type { SendRecord } from './send-record.ts'

/** How the Cloud was when somebody last looked. */
export type CloudSendPlace =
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
  readonly chats?: CloudSendSnapshot['chats']
}

export function snapshotOf(
  { place, here, there, plan, chats = null }: Compared,
  {
    record,
    running,
    checking,
  }: { readonly record: SendRecord | null } & Pick<CloudSendSnapshot, 'running' | 'checking'>,
): CloudSendSnapshot {
  const rows = plan?.rows ?? []
  return {
    cloud: record ? place : 'none',
    running,
    rows,
    cloudOnly: plan?.cloudOnly ?? [],
    pending: waitingRows(rows).length,
    chats,
    signature: differenceSignature(rows),
    dismissed: record?.value('dismissed') ?? '',
    last: record?.value('last') ?? null,
    whole: record?.value('whole') ?? null,
    arrived: record?.value('arrived') ?? NO_COUNTS,
    cloudVersion: there?.appVersion ?? null,
    localVersion: here?.appVersion ?? null,
    checking,
  }
}
