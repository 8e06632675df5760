import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { watchFolders } from './watch-folders.ts'

test('a burst of changes is told once, from every folder that is there now', async () => {
  const clock = createMadeUpClock()
  const told: string[] = []
  const open = new Map<string, () => void>()
  const { follow, forget } = watchFolders({
    changed: (id) => told.push(id),
    watch(folder, _, changed) {
      if (folder === '/away') throw new Error('no such folder')
      open.set(folder, changed)
      return () => open.delete(folder)
    },
    platform: 'linux',
    clock,
  })
  follow('one', ['/a', '/a/b', '/away'])
  follow('one', ['/a', '/a/c'])
  assert.deepEqual([...open.keys()], ['/a', '/a/c'])
  for (const folder of ['/a', '/a/c', '/a']) {
    open.get(folder)?.()
    await clock.pass(900)
  }
  assert.deepEqual(told, [])
  await clock.pass(100)
  assert.deepEqual(told, ['one'])
  // A program writes its log without end.
  for (let second = 0; second < 31; second += 0.5) {
    open.get('/a')?.()
    await clock.pass(500)
  }
  assert.deepEqual(told, ['one', 'one', 'one'])
  forget('one')
  await clock.pass(5_000)
  assert.deepEqual([told.length, open.size], [3, 0])
})

test('a saved file is noticed, also in a folder that was removed and made anew', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'watch-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'sub'))
  const heard = new EventTarget()
  const { follow, forget } = watchFolders({ changed: (id) => heard.dispatchEvent(new Event(id)) })
  follow('one', [folder, join(folder, 'sub')])
  // Nothing else keeps this process alive.
  const alive = setInterval(() => {}, 1_000)
  for (const text of ['x', 'y']) {
    const told = once(heard, 'one')
    writeFileSync(join(folder, 'sub/a.txt'), text)
    await told
    rmSync(join(folder, 'sub'), { recursive: true })
    mkdirSync(join(folder, 'sub'))
    await once(heard, 'one')
    follow('one', [folder, join(folder, 'sub')])
  }
  clearInterval(alive)
  forget('one')
})
