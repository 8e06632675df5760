import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { hasTeamPlan } from '../../cloud/clouds/team-plan.ts'
import { type FailureCode, type FailurePhase, safeSentence } from './failure.ts'
import { awayIn, type OneHomeJournal } from './journal.ts'
import type { OneHomeCloud } from './needs.ts'
import { oneHomeCloud } from './one-home-cloud.ts'

/** More passes than a check ever takes. */
const PASSES_MAX = 10
const BUSY = ['bot', 'room', 'sign-in'] as const
const VERSION = /^[a-z\d][a-z\d.+-]{0,39}$/i

/** What the move's last look found out, which is written down nowhere. */
export interface LookFacts {
  readonly noted: string | null
  /** The kind of work that holds this computer; empty when its server named none. */
  readonly waiting: string | null
}

interface MoveStatusInput {
  readonly journal: OneHomeJournal | null
  readonly state: CloudAccountState | undefined
  /** The person keeps the bots here. */
  readonly kept: boolean
  readonly facts?: LookFacts
  readonly now: number
  readonly version: string
}

interface Standing extends Omit<MoveStatusInput, 'version'> {
  readonly phase: OneHomeJournal['phase'] | 'none'
  readonly cloud: OneHomeCloud | null
  readonly noted: string | null | undefined
  /** A move could begin now. */
  readonly mayBegin: boolean
  /** The service's word on My Cloud can hold it. From the switch on it only goes forward. */
  readonly heldByCloud: boolean
  /** Because their Cloud ended. */
  readonly comingHome: boolean
}

const asks = ({ phase }: Standing) => phase === 'wait' || phase === 'freeze'

/** What can hold a move. The first that applies is told; none applies while it goes on, or would begin at its next look. */
const REASONS = [
  ['signed_out', ({ cloud }) => cloud === null],
  ['other_account', ({ journal, cloud }) => journal !== null && journal.cloud.account !== cloud?.account],
  ['keep_here', ({ phase, kept, comingHome }) => !comingHome && (phase === 'keeping' || kept)],
  ['cloud_ended', ({ comingHome }) => comingHome],
  ['already_moved', ({ phase }) => phase === 'done'],

  ['not_verified', ({ heldByCloud, cloud }) => heldByCloud && !cloud?.verified],
  ['team_only', (now) => now.mayBegin && !now.state?.machine && hasOnlyTeam(now.state)],
  ['no_cloud', ({ mayBegin, state }) => mayBegin && !state?.machine],
  ['cloud_ended', ({ heldByCloud, cloud }) => heldByCloud && cloud?.ended],
  ['moves_off', ({ heldByCloud, cloud }) => heldByCloud && !cloud?.moves],
  ['cloud_not_ready', ({ heldByCloud, cloud }) => heldByCloud && !cloud?.ready],
  ['frozen_without_move', ({ mayBegin, noted }) => mayBegin && noted === 'frozen_without_move'],
  ['local_unavailable', ({ mayBegin, noted }) => mayBegin && noted === 'local_unavailable'],

  ['cloud_outdated', ({ mayBegin, heldByCloud, journal }) => !mayBegin && heldByCloud && journal?.updating],
  ['thaw_failed', ({ mayBegin, noted }) => !mayBegin && noted === 'thaw_failed'],
  ['retry_wait', ({ mayBegin, journal, now }) => !mayBegin && (journal?.retryAt ?? 0) > now],
  ['waiting_quiet', (now) => asks(now) && now.noted === 'waiting_quiet'],
  ['waiting_busy', (now) => asks(now) && typeof now.facts?.waiting === 'string'],
] as const satisfies readonly (readonly [string, (standing: Standing) => boolean | undefined])[]
type MoveReason = (typeof REASONS)[number][0]

/** What the hosted service hears of the move: codes, numbers and times, and nothing that the person wrote or named. */
export interface MoveStatusReport {
  readonly v: 1
  readonly appVersion: string
  readonly phase: Standing['phase']
  readonly reason: MoveReason | null
  readonly keepHere: boolean
  readonly since: number | null
  readonly startedAt: number | null
  readonly passes: number | null
  readonly retryAt: number | null
  readonly busy: (typeof BUSY)[number] | 'other' | null
  readonly cloudState: string | null
  readonly failure: {
    readonly phase: FailurePhase | null
    readonly code: FailureCode
    readonly message: string | null
    readonly count: number
    readonly since: number | null
    readonly at: number | null
  } | null
}

export function moveStatus({ version, ...input }: MoveStatusInput): MoveStatusReport {
  const { journal, state, facts } = input
  const { phase = 'none', startedAt = null, phaseAt = startedAt, passes = null, retryAt = null } = journal ?? {}
  const cloud = oneHomeCloud(state)
  const standing: Standing = {
    ...input,
    phase,
    cloud,
    noted: facts?.noted,
    mayBegin: phase === 'none' || phase === 'back',
    heldByCloud: phase !== 'switch',
    comingHome: phase === 'home-again' || (cloud?.ended === true && awayIn(journal)),
  }
  const reason = REASONS.find(([, holds]) => holds(standing))?.[0] ?? null
  return {
    v: 1,
    appVersion: VERSION.test(version) ? version : 'unknown',
    phase,
    reason,
    keepHere: input.kept,
    since: phaseAt,
    startedAt,
    passes: passes !== null && passes <= PASSES_MAX ? passes : null,
    retryAt,
    busy: reason === 'waiting_busy' ? (BUSY.find((kind) => kind === facts?.waiting) ?? 'other') : null,
    cloudState: (cloud?.verified && state?.machine?.status) || null,
    failure: journal && failureIn(journal),
  }
}

const hasOnlyTeam = (state: CloudAccountState | undefined) =>
  state !== undefined && (hasTeamPlan(state) || Boolean(state.teams?.length))

function failureIn({ failure, gaps, error, tries, failingSince }: OneHomeJournal): MoveStatusReport['failure'] {
  // What is missing comes first: a long sentence is cut at its end.
  const message = safeSentence(gaps ? `Missing: ${gaps}. ${error ?? ''}` : error)
  if (!failure && message === null) return null
  return {
    phase: failure?.phase ?? null,
    code: failure?.code ?? 'error',
    message,
    count: failure?.count ?? tries ?? 1,
    since: failure?.since ?? failingSince ?? null,
    at: failure?.at ?? null,
  }
}
