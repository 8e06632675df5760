import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppWindow } from '../../../platform/windows.ts'
import { createDesktopPrefs } from '../../app/preferences/desktop-prefs.ts'
import { localDay } from '../../ground/local-day.ts'
import type { DesktopEvent } from './collector.ts'
import { createDailyCheckIn } from './daily-check-in.ts'

const DAY_MS = 86_400_000

function install() {
  const file = { stored: {} as unknown }
  const facts = {
    now: new Date(2026, 10, 29, 12).getTime(),
    window: { visible: true, minimised: false },
    privacy: { usageData: false, dailyCheckin: true, onboarded: true } as object | undefined,
    isHeard: true,
  }
  const sent: DesktopEvent[] = []
  const start = () =>
    createDailyCheckIn({
      async send(event) {
        sent.push(event)
        return facts.isHeard
      },
      prefs: createDesktopPrefs({ read: () => file.stored, write: (stored) => void Object.assign(file, { stored }) }),
      privacy: () => facts.privacy as never,
      windows: () => [{ alive: () => true, state: () => facts.window } as unknown as AppWindow],
      version: '0.1.190',
      platform: 'win32',
      now: () => facts.now,
    })
  return { facts, sent, start, stored: () => file.stored as { checkinId?: string; activeDay?: string } }
}

test('each day in use is told once, under an id of its own, also when usage data is off', async () => {
  const { facts, sent, start, stored } = install()
  const first = start()
  await Promise.all([first.check(), first.check()])
  await start().check()
  const { checkinId: id, activeDay } = stored()
  assert.deepEqual(
    [activeDay, sent],
    [
      '2026-11-29',
      [
        {
          event: 'app_active',
          id,
          at: facts.now,
          properties: { app_version: '0.1.190', platform: 'desktop', $os: 'Windows', $geoip_disable: true },
        },
      ],
    ],
  )
  facts.now += DAY_MS
  facts.isHeard = false
  await first.check()
  assert.equal(stored().activeDay, '2026-11-29')
  facts.isHeard = true
  await first.check()
  assert.deepEqual([sent.length, sent[2]?.id, stored().activeDay], [3, id, '2026-11-30'])
})

test('nobody is counted out of sight, nor against their will', async () => {
  const { facts, sent, start, stored } = install()
  const { check } = start()
  for (const window of [
    { visible: false, minimised: false },
    { visible: true, minimised: true },
  ]) {
    facts.window = window
    await check()
  }
  assert.deepEqual([sent, stored()], [[], {}])
  facts.window = { visible: true, minimised: false }
  await check()
  const kept = stored()
  facts.now += DAY_MS
  // Settings that can't be read say neither yes nor no.
  facts.privacy = undefined
  await check()
  assert.deepEqual([sent.length, stored()], [1, kept])
  facts.privacy = { dailyCheckin: false }
  await check()
  const { checkinId, activeDay } = stored()
  assert.deepEqual([sent.length, checkinId, activeDay], [1, undefined, undefined])
})

test('a day is the computer’s own', () => {
  assert.equal(localDay(new Date(2026, 0, 5, 23, 59)), '2026-01-05')
})
