import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { jsonFile } from '../../ground/json-file.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { planLine } from './plan-line.ts'
import { ownCloudSnapshot, planSnapshot } from './plan-snapshot.ts'
import { createTrialNotices, trialNotice } from './trial-notices.ts'

const HOUR_MS = 3_600_000
const trialOf = (state: NonNullable<CloudAccountState['trial']>['state'], endsAt = 1) => ({
  state,
  endsAt,
  amount: 4_900,
  chargeAt: null,
  holdUntil: null,
  deleteAt: null,
  keep: 'none' as const,
})
const paid = { plan: 'pro', tier: 'pro', status: 'active', expiresAt: null, version: 1 } as const
const connected: CloudAccountState = {
  status: 'connected',
  account: { id: 'account-1', email: 'ana@example.com' },
  deviceId: 'd1',
  entitlement: paid,
}
const free = { ...connected, entitlement: { ...paid, plan: 'free', tier: undefined, status: 'inactive' } as const }
const machine = { status: 'ready', origin: 'https://me.example' } as const
const power = { state: 'awake', since: 1, sleeps: true } as const

test('a page sees the plan by the service’s last word, and nothing of the account', () => {
  const trial = trialOf('active')
  const lastPlan = { active: true }
  const cases: [CloudAccountState | undefined, object][] = [
    [undefined, { status: 'none' }],
    [connected, { status: 'paid', tier: 'pro' }],
    [
      { ...connected, trial },
      { status: 'paid', tier: 'pro', trial, notice: 'active' },
    ],
    [
      { ...connected, machine: { ...machine, power } },
      { status: 'paid', tier: 'pro', sleeps: true },
    ],
    [
      { ...connected, entitlement: { ...paid, status: 'inactive' } },
      { status: 'attention', tier: 'pro' },
    ],
    [
      { ...free, trial },
      { status: 'none', trial, notice: 'active' },
    ],
    [free, { status: 'none' }],
    [
      { status: 'reauth-required', lastPlan },
      { status: 'signin', tier: 'pro' },
    ],
    [{ status: 'reauth-required' }, { status: 'signin' }],
    [
      { status: 'unavailable', lastPlan: { active: false, tier: 'max' }, trial },
      { status: 'checking', tier: 'max' },
    ],
    [{ status: 'signed-out' }, { status: 'none' }],
  ]
  for (const [state, seen] of cases) assert.deepEqual(planSnapshot(state, 'active'), seen, JSON.stringify(state))
  assert.deepEqual(ownCloudSnapshot({ status: 'offline', tier: 'max' }), { status: 'paid', tier: 'max' })
  assert.deepEqual(ownCloudSnapshot({ status: 'ended', tier: null }), { status: 'attention' })
})

test('menus say how My Cloud stands, or nothing', () => {
  const cases: [Partial<CloudAccountState>, string | undefined][] = [
    [{ trial: trialOf('ending', Date.UTC(2026, 9, 15)) }, 'Free trial until 2026-10-15'],
    [{ trial: trialOf('processing') }, 'Always on'],
    [{ machine: { ...machine, power } }, 'Sleeps when idle'],
    [{ entitlement: free.entitlement, machine }, 'Stopped'],
    [{ entitlement: free.entitlement }, undefined],
    [{ status: 'unavailable', machine }, undefined],
  ]
  const date = (at: number) => new Date(at).toISOString().slice(0, 10)
  for (const [more, line] of cases) assert.equal(planLine({ ...connected, ...more }, date, englishText.t), line)
})

test('a trial’s end is told when it matters', () => {
  const cases = [
    [trialOf('active', 48 * HOUR_MS + 1), undefined],
    [trialOf('active', 48 * HOUR_MS), 'active'],
    [trialOf('active', -HOUR_MS), 'active'],
    [trialOf('processing', 1 - HOUR_MS), undefined],
    [trialOf('processing', -HOUR_MS), 'processing'],
    [trialOf('ended', 99 * HOUR_MS), 'ended'],
  ] as const
  for (const [trial, notice] of cases) assert.equal(trialNotice(trial, 0), notice)
})

test('each notice is shown once a day, also after a restart and on a full disk', () => {
  const path = join(mkdtempSync(join(tmpdir(), 'notices-')), 'notices.json')
  let now = new Date(2026, 2, 1, 12).getTime()
  const open = (file = jsonFile(path)) => createTrialNotices({ file, now: () => now })
  const ended = { ...free, trial: trialOf('ended') }
  const late = { ...free, trial: trialOf('late') }
  const notices = open()
  assert.deepEqual([notices.due(ended), notices.due(ended), notices.due(connected)], ['ended', 'ended', undefined])
  notices.seen(ended)
  assert.equal(notices.due(ended), undefined)
  assert.match(readFileSync(path, 'utf8'), /^{"day":"2026-03-01","shown":\["[0-9a-f]{32}"\]}$/)
  assert.deepEqual([open().due(ended), open().due(late)], [undefined, 'late'])
  assert.equal(open().due({ ...ended, account: { id: 'account-2', email: '' } }), 'ended')
  now += 24 * HOUR_MS
  assert.deepEqual([notices.due(ended), open().due(ended)], ['ended', 'ended'])

  const broken = () => {
    throw new Error('no disk')
  }
  const forgetful = open({ read: broken, write: broken })
  forgetful.seen(ended)
  assert.equal(forgetful.due(ended), undefined)
  writeFileSync(path, '{"day":"2026-03-02","shown":7}')
  assert.equal(open().due(ended), 'ended')
})
