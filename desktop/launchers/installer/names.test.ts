import assert from 'node:assert/strict'
import { test } from 'node:test'
import { firstFreeName, launcherBundleId, launcherName } from './names.ts'

test('an app’s name becomes one that every system takes for a file', () => {
  const names: readonly (readonly [given: unknown, name: string])[] = [
    ['  Budget   2026  ', 'Budget 2026'],
    ['a/b\\c:d*e?f"g<h>i|j', 'a b c d e f g h i j'],
    ['...hidden', 'hidden'],
    ['trailing. . ', 'trailing'],
    ['../../etc/passwd', 'etc passwd'],
    ['CON', 'CON_'],
    ['con.txt', 'con_.txt'],
    ['COM¹', 'COM¹_'],
    ['Console', 'Console'],
    ['evil\u202etxt.exe', 'eviltxt.exe'],
    ['line\nbreak\ttab\0', 'line break tab'],
    ['Café قهوة', 'Café قهوة'],
    ['\u202e\u200b', 'App'],
    [7, 'App'],
    ['x'.repeat(300), 'x'.repeat(64)],
    [`${'x'.repeat(63)} CON`, 'x'.repeat(63)],
  ]
  for (const [given, name] of names) assert.equal(launcherName(given), name)
  const families = launcherName('👨‍👩‍👧'.repeat(100))
  assert.ok(families && Buffer.byteLength(families) <= 180)
})

test('a number tells names apart, up to 99; what is no bundle id reaches no script', async () => {
  const free = (taken: readonly string[]) => firstFreeName('Notes', (name) => !taken.includes(name))
  assert.equal(await free(['Notes', 'Notes 2']), 'Notes 3')
  assert.equal(await firstFreeName('Notes', () => false), undefined)
  const ids = ['com.example.app', "x'; rm", 'a..b', undefined].map(
    (host) => launcherBundleId('id', host).split('.local')[0],
  )
  assert.deepEqual(ids, ['com.example.app', ...Array(3).fill('com.marlzelk.app')])
})
