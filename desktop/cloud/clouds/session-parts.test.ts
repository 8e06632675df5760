import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseCloudList } from './cloud-list.ts'
import { parseCloudSummary } from './machine.ts'
import { parsePublicOffer, withoutTrial } from './offer.ts'
import { ownCloud } from './own-clouds.ts'
import { readSessionParts } from './session-parts.ts'

const at = 'https://ana.clouds.example'
const own = { id: 'c1', name: 'Ana', role: 'owner', runsOn: 'cloud', status: 'ready', origin: at, primary: true }
const price = { currency: 'USD', interval: 'month', amount: 4900 }

test('a whole answer is read part by part, without what the app doesn’t know', () => {
  const { parts, renewingCloud } = readSessionParts(
    {
      cloud: {
        state: 'ready',
        origin: at,
        pairingAvailable: true,
        formerOrigins: ['https://old.example', at, 'http://old.example', 'https://old.example'],
        operation: { kind: 'update', since: 5, until: 9, label: 'x' },
        trial: { state: 'active', endsAt: 5, keep: 'none', amount: 4900 },
        credit: { grantedUsd: 5, remainingUsd: 2.5, state: 'active' },
        usage: { tier: 'pro', resetsAt: 9, meters: [{ kind: 'x', used: 3, max: 2, usedUp: true }, { kind: 'tea' }] },
        room: { id: 'r1', cause: { kind: 'disk', usedGb: 9.5, capGb: 10 }, tip: true },
      },
      teams: [
        { id: 't1', name: '  Acme   Inc ', role: 'member', machine: null },
        { id: '../x', name: 'No', role: 'member' },
      ],
      landing: { teamId: 't1' },
      clouds: [{ ...own, renewal: { trial: false, endsAt: null, keptDays: 0.5 }, renewsAt: 7 }],
      canAdd: false,
      addBlocked: 'sunspots',
      latestVersion: '0.1.130',
      offer: { plans: [{ tier: 'pro', price }], recommended: 'team', trialDays: 7, creditUsd: 5 },
    },
    { active: true },
  )
  assert.equal(renewingCloud, 'c1')
  assert.deepEqual(parts, {
    machine: {
      status: 'ready',
      origin: at,
      formerOrigins: ['https://old.example'],
      operation: { kind: 'update', since: 5, until: 9 },
    },
    teams: [{ id: 't1', name: 'Acme Inc', role: 'member', machine: null }],
    landing: { teamId: 't1' },
    trial: { state: 'active', endsAt: 5, keep: 'none', amount: 4900, chargeAt: null, holdUntil: null, deleteAt: null },
    credit: { grantedUsd: 5, remainingUsd: 2.5, state: 'active' },
    usage: { tier: 'pro', resetsAt: 9, meters: [{ kind: 'x', used: 3, max: 2, usedUp: true }], upgrades: [] },
    room: { id: 'r1', cause: { kind: 'disk', usedGb: 9.5, capGb: 10 }, tip: true },
    clouds: [{ ...own, color: null, tier: null, teamId: null, managed: true }],
    addCloud: { canAdd: false, blocked: 'cap' },
    latestVersion: '0.1.130',
    offer: { plans: [{ tier: 'pro', amount: 4900, trialDays: 7 }], recommended: 'pro', creditUsd: 5 },
    renewal: { trial: false, cancelled: false, renewsAt: 7, endsAt: null, keptDays: 0.5 },
  })
})

test('what is malformed is missing by itself, and an older service’s answer has no list', () => {
  const sent = {
    cloud: { state: 'dancing', purchase: { state: 'held', plan: '<b>' }, usage: { tier: 'pro' } },
    canAdd: false,
  }
  assert.deepEqual(readSessionParts(sent, { active: false }).parts, { purchase: { state: 'held' } })
  for (const nothing of [undefined, null, 'yes', []]) {
    assert.deepEqual(readSessionParts(nothing, { active: true }), { parts: {}, renewingCloud: undefined })
  }
})

test('a machine is read only whole: no address that leads elsewhere, no ready one without an address', () => {
  const bad = [
    'http://a.example',
    `${at}/pair`,
    'https://me:pw@a.example',
    'https://localhost',
    'HTTPS://A.example',
    '',
    7,
  ]
  for (const origin of bad) assert.equal(parseCloudSummary({ state: 'stopped', origin }), undefined, String(origin))
  assert.equal(parseCloudSummary({ state: 'ready', origin: null }), undefined)
  assert.deepEqual(parseCloudSummary({ state: 'setting_up', setup: { step: 'storage', slow: 'yes' }, retryAt: 5 }), {
    status: 'provisioning',
    setup: { step: 'storage' },
  })
  const hold = { until: 9, homecoming: { installationId: 'short', name: 'Mac' } }
  assert.deepEqual(
    parseCloudSummary({ state: 'failed', retryAt: 5, hold, operation: { kind: 'start', since: 1, until: 2 } }),
    {
      status: 'failed',
      retryAt: 5,
      hold: { until: 9 },
    },
  )
})

test('the list of Clouds has one primary, which is the person’s own, and each Cloud once', () => {
  const entries = parseCloudList([
    { ...own, id: 't', teamId: 't1' },
    { ...own, id: 'mac', runsOn: 'server', managed: false, origin: null, status: 'offline' },
    { ...own, name: 'x'.repeat(41) },
    { ...own, color: 'rose' },
    { ...own, id: 'c2', status: 'ended', origin: null, removable: true, deleteAfter: 5, power: 'asleep' },
    { ...own, name: 'Again' },
    { ...own, id: 'c3', origin: null },
    { ...own, id: 'c4', managed: null },
  ])
  assert.deepEqual(
    entries?.map((entry) => [entry.id, entry.primary, ownCloud(entry)]),
    [
      ['t', false, false],
      ['mac', false, false],
      ['c1', true, true],
      ['c2', false, true],
    ],
  )
  assert.deepEqual([entries?.[3]?.removable, entries?.[3]?.deleteAfter], [true, 5])
  assert.deepEqual([parseCloudList(undefined), parseCloudList([])], [undefined, []])
})

test('a plan without a monthly price in dollars isn’t sold, nor is Personal, and a trial is for new customers', () => {
  const plans = [
    { tier: 'personal', price },
    { tier: 'starter', price: { ...price, amount: 1500 }, trialDays: 7 },
    { tier: 'max', price: { ...price, interval: 'year' } },
    { tier: 'starter', price },
  ]
  const offer = parsePublicOffer({ plans, trial: { days: 14, creditUsd: 5, reminderDays: 99 }, refundDays: 14 })
  const starter = { tier: 'starter', amount: 1500 }
  assert.deepEqual(offer, {
    plans: [{ ...starter, trialDays: 7 }],
    recommended: 'starter',
    creditUsd: 5,
    refundDays: 14,
  })
  assert.deepEqual(withoutTrial(offer), { plans: [starter], recommended: 'starter', refundDays: 14 })
  assert.equal(parsePublicOffer({ plans: [] }), undefined)
})
