import assert from 'node:assert/strict'
import { test } from 'node:test'
import { desktopPrivacy } from './privacy-switches.ts'

test('what may be sent follows the settings, under what the environment forces', () => {
  const cases: [unknown, Record<string, string>, string][] = [
    [{}, {}, 'usageData dailyCheckin'],
    [{ privacy: 'x', onboarding: { completedAt: ' ' } }, {}, 'usageData dailyCheckin'],
    [{ onboarding: { completedAt: '2026-01-01' } }, {}, 'usageData dailyCheckin onboarded'],
    [{ privacy: { offTheGrid: true, usageData: true } }, {}, ''],
    [{ privacy: { offTheGrid: 'true' } }, {}, 'usageData dailyCheckin'],
    [{ privacy: { offTheGrid: false } }, { KIV_OFF_THE_GRID: ' YES ' }, ''],
    [{ privacy: { dailyCheckin: false } }, {}, 'usageData'],
    [{}, { KIV_DAILY_CHECKIN: '0' }, 'usageData'],
    [{ privacy: { usageData: false } }, {}, 'dailyCheckin'],
    [{}, { DO_NOT_TRACK: '1' }, 'dailyCheckin'],
    [{}, { DO_NOT_TRACK: 'please' }, 'dailyCheckin'],
    [{}, { KIV_TELEMETRY: 'off' }, 'dailyCheckin'],
    [{}, { DO_NOT_TRACK: '0', KIV_TELEMETRY: '', KIV_OFF_THE_GRID: ' ' }, 'usageData dailyCheckin'],
  ]
  for (const [config, env, expected] of cases) {
    const switches = Object.entries(desktopPrivacy(() => config, env) ?? {})
    const on = switches.filter(([, value]) => value).map(([name]) => name)
    assert.equal(on.join(' '), expected, JSON.stringify([config, env]))
  }
  const fails = (code: string) => () => {
    throw Object.assign(new Error(code), { code })
  }
  assert.ok(desktopPrivacy(fails('ENOENT'), {})?.usageData)
  for (const read of [fails('EACCES'), () => JSON.parse('{"privacy":'), () => null])
    assert.equal(desktopPrivacy(read, {}), undefined)
})
