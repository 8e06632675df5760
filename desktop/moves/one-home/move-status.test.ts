import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import type { OneHomeJournal } from './journal.ts'
import { type LookFacts, type MoveStatusReport, moveStatus } from './move-status.ts'
import { createMoveStatusSender } from './move-status-sender.ts'

const NOW = 1_000_000
const origin = 'https://ana.example'
const machine = { status: 'ready', origin, moves: true } as const
const ana: CloudAccountState = { status: 'connected', account: { id: 'ana', email: '' }, deviceId: 'laptop', machine }
const held = { status: 'stopped', origin, moves: true, hold: { until: 1 } } as const
const cloud = { origin, account: 'ana' }
const paid = { plan: 'pro', tier: 'team', status: 'active', expiresAt: null, version: 1 } as const

const statusOf = ({
  journal,
  state = ana,
  kept = false,
  ...facts
}: { journal?: Partial<OneHomeJournal>; state?: CloudAccountState; kept?: boolean } & Partial<LookFacts>) =>
  moveStatus({
    journal: journal ? { v: 1, phase: 'copy', cloud, ...journal } : null,
    state,
    kept,
    facts: { noted: null, waiting: null, ...facts },
    now: NOW,
    version: '1.0.0',
  })

test('the service hears the first thing that holds a move', () => {
  const other = { cloud: { origin, account: 'ben' } }
  const cases: [MoveStatusReport['reason'], Parameters<typeof statusOf>[0]][] = [
    [null, {}],
    ['signed_out', { state: { status: 'signed-out' }, kept: true }],
    ['other_account', { journal: { ...other, phase: 'check' }, kept: true }],
    ['keep_here', { kept: true, state: { ...ana, status: 'unavailable' } }],
    ['keep_here', { journal: { phase: 'keeping' } }],
    ['keep_here', { journal: { phase: 'done' }, kept: true }],
    ['cloud_ended', { journal: { phase: 'done' }, kept: true, state: { ...ana, machine: held } }],
    ['cloud_ended', { journal: { phase: 'home-again' } }],
    ['already_moved', { journal: { phase: 'done' }, noted: 'waiting_quiet' }],
    ['not_verified', { state: { ...ana, status: 'unavailable' } }],
    ['no_cloud', { state: { ...ana, machine: undefined } }],
    ['team_only', { state: { ...ana, machine: undefined, entitlement: paid } }],
    [
      'team_only',
      { state: { ...ana, machine: undefined, teams: [{ id: 't', name: 'T', role: 'member', machine: null }] } },
    ],
    ['cloud_ended', { state: { ...ana, machine: held } }],
    ['moves_off', { state: { ...ana, machine: { status: 'provisioning' } } }],
    ['cloud_not_ready', { journal: {}, state: { ...ana, machine: { status: 'stopped', moves: true } } }],
    ['frozen_without_move', { journal: { phase: 'back' }, noted: 'frozen_without_move' }],
    ['local_unavailable', { noted: 'local_unavailable' }],
    ['cloud_outdated', { journal: { updating: true, retryAt: NOW + 1 } }],
    ['thaw_failed', { journal: { retryAt: NOW + 1 }, noted: 'thaw_failed' }],
    ['retry_wait', { journal: { phase: 'switch', retryAt: NOW + 1 }, state: { ...ana, status: 'unavailable' } }],
    [null, { journal: { retryAt: NOW }, noted: 'waiting_quiet' }],
    ['waiting_quiet', { journal: { phase: 'wait' }, noted: 'waiting_quiet', waiting: 'bot' }],
    ['waiting_busy', { journal: { phase: 'freeze' }, waiting: '' }],
  ]
  for (const [reason, standing] of cases) assert.equal(statusOf(standing).reason, reason, JSON.stringify(standing))
  const busy = (waiting: string) => statusOf({ journal: { phase: 'wait' }, waiting }).busy
  assert.deepEqual([busy('sign-in'), busy(''), statusOf({ waiting: 'bot' }).busy], ['sign-in', 'other', null])
})

test('a failure is told by codes and counts, and by a sentence that names nothing of the person’s', () => {
  const failure = { phase: 'check', code: 'incomplete', count: 2, since: 5, at: 7 } as const
  const journal = { phase: 'copy', startedAt: 3, phaseAt: 4, passes: 11, retryAt: NOW + 1 } as const
  const error = 'My Cloud lacks "Diary".'
  assert.deepEqual(statusOf({ journal: { ...journal, failure, gaps: '1 memory', error } }), {
    v: 1,
    appVersion: '1.0.0',
    phase: 'copy',
    reason: 'retry_wait',
    keepHere: false,
    since: 4,
    startedAt: 3,
    passes: null,
    retryAt: NOW + 1,
    busy: null,
    cloudState: 'ready',
    failure: { ...failure, message: 'Missing: 1 memory. My Cloud lacks ….' },
  })
  const old = { tries: 4, failingSince: 5, error: 'My Cloud did not answer.' }
  assert.deepEqual(statusOf({ journal: old }).failure, {
    ...{ phase: null, code: 'error', message: old.error },
    ...{ count: 4, since: 5, at: null },
  })
  assert.equal(statusOf({ journal: {} }).failure, null)
})

const MINUTE = 60_000
function madeUpSender() {
  const clock = createMadeUpClock()
  const facts = { phase: 'none' as MoveStatusReport['phase'], signIn: 'laptop' as string | undefined }
  const sent: number[] = []
  let answer = async (): Promise<boolean> => true
  const sender = createMoveStatusSender({
    clock,
    random: () => 0.5,
    status: () => ({ ...statusOf({}), phase: facts.phase }),
    signIn: () => facts.signIn,
    send() {
      sent.push(clock.now() / MINUTE)
      return answer()
    },
    log() {},
  })
  return {
    facts,
    sent,
    sender,
    clock,
    answers(next: typeof answer) {
      answer = next
    },
    /** The minutes at which it was told, while something changes every minute, or nothing does. */
    async told(minutes: number, { changes = true } = {}) {
      const from = clock.now() / MINUTE
      for (let minute = 0; minute < minutes; minute += 1) {
        if (changes) sender.changed()
        await clock.pass(MINUTE)
      }
      return sent.splice(0).map((at) => Math.floor(at - from))
    },
  }
}

test('a change is told within seconds, once a minute at most, and what stays the same only now and then', async () => {
  const { sender, sent, facts, clock, told } = madeUpSender()
  assert.deepEqual(await told(60, { changes: false }), [], 'the first change begins it')
  for (let change = 0; change < 3; change += 1) sender.changed()
  assert.deepEqual(await told(359), [0])
  assert.deepEqual(await told(2, { changes: false }), [1])

  facts.phase = 'copy'
  assert.deepEqual(await told(40), [0, 15, 30])
  facts.phase = 'wait'
  sender.changed()
  await clock.pass(6_000)
  facts.phase = 'final'
  sender.changed()
  await clock.pass(3 * MINUTE)
  const [first = 0, second = 0, ...more] = sent.splice(0)
  assert.deepEqual([second - first, more], [1, []])
  facts.signIn = undefined
  assert.deepEqual(await told(60), [])
  facts.signIn = 'desk'
  assert.deepEqual(await told(2), [0])
  sender.close()
  facts.phase = 'done'
  assert.deepEqual(await told(60), [])
})

test('a service that fails is asked less and less, and one that takes no reports hears the same one after a pause', async () => {
  const { told, answers, facts } = madeUpSender()
  answers(async () => {
    throw new Error('no answer')
  })
  assert.deepEqual(await told(60), [0, 1, 3, 8, 18, 48])
  answers(async () => true)
  facts.phase = 'copy'
  assert.deepEqual(await told(31), [18])
  answers(async () => false)
  assert.deepEqual(await told(359), [2])
  answers(async () => true)
  assert.deepEqual(await told(10), [3])
})
