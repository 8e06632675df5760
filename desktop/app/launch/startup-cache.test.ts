import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { evictStartupCacheOnce, readLastRunVersion, rememberLastRunVersion } from './startup-cache.ts'

let userData: string
let cleared: string[]
let log: string[]

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'startup-cache-'))
  cleared = []
  log = []
})

function launch(currentVersion: string, clearCache = async () => void cleared.push(currentVersion)) {
  return evictStartupCacheOnce({ userData, currentVersion, clearCache, log: (line) => log.push(line) })
}

test('the cache is cleared once for each new version', async () => {
  const outcomes = []
  for (const version of ['0.2.0', '0.2.0', '0.2.1', '0.2.1']) outcomes.push(await launch(version))
  assert.deepEqual(cleared, ['0.2.0', '0.2.1'])
  assert.deepEqual(outcomes, [
    { evict: true, reason: 'no-persisted-version', cleared: true, remembered: true },
    { evict: false, reason: 'same-version', cleared: false, remembered: true },
    { evict: true, reason: 'version-change', cleared: true, remembered: true },
    { evict: false, reason: 'same-version', cleared: false, remembered: true },
  ])
  assert.equal(readFileSync(join(userData, 'last-run-version.json'), 'utf8'), '{\n  "version": "0.2.1"\n}')
  assert.deepEqual(log, [
    'startup HTTP cache cleared (no-persisted-version: unknown -> 0.2.0)',
    'startup HTTP cache cleared (version-change: 0.2.0 -> 0.2.1)',
  ])
})

test('a clear that failed is tried again at the next launch', async () => {
  await launch('0.2.0', () => Promise.reject(new Error('busy')))
  assert.deepEqual(log, ['startup HTTP cache clear failed (no-persisted-version): busy'])
  assert.equal(readLastRunVersion(userData), undefined)
  assert.equal((await launch('0.2.0')).cleared, true)
})

test('a version that nobody knows neither clears nor forgets the last one', async () => {
  rememberLastRunVersion(userData, '0.2.0')
  await launch('')
  assert.deepEqual([cleared, readLastRunVersion(userData)], [[], '0.2.0'])
})

test('a damaged record counts as none; one that can’t be written leaves nothing behind', async () => {
  const file = join(userData, 'last-run-version.json')
  for (const text of ['{not json', '{"version":42}', 'null']) {
    writeFileSync(file, text)
    assert.equal(readLastRunVersion(userData), undefined)
  }
  writeFileSync(join(userData, 'taken'), '')
  userData = join(userData, 'taken')
  assert.equal((await launch('0.2.0')).remembered, false)
  assert.match(log.at(-1) ?? '', /could not record the last-run version/)
  assert.deepEqual(readdirSync(join(userData, '..')).sort(), ['last-run-version.json', 'taken'])
})
