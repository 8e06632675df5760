import assert from 'node:assert/strict'
import { linkSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { appendCrash, type Crash, crashLine } from './crash-log.ts'

test('a line on a crash has nothing of the person’s in it', () => {
  const secret = '/home/ana/diary.txt'
  const cases: [Crash, string | undefined][] = [
    [
      { kind: 'page', isMainWindow: true, reason: 'oom', exitCode: 9 },
      'event=render-process-gone surface=main-window reason=oom exitCode=9',
    ],
    [
      { kind: 'page', isMainWindow: false, reason: secret, exitCode: 0.5 },
      'event=render-process-gone surface=auxiliary reason=unknown exitCode=unknown',
    ],
    [{ kind: 'page', isMainWindow: true, reason: 'clean-exit', exitCode: 0 }, undefined],
    [
      { kind: 'helper', type: 'Sandbox helper', reason: 'crashed', exitCode: 5 },
      'event=child-process-gone type=Sandbox-helper reason=crashed exitCode=5',
    ],
    [
      { kind: 'main', error: new TypeError(secret), origin: 'unhandledRejection' },
      'event=main-process-failure origin=unhandledRejection error=TypeError',
    ],
    [
      { kind: 'main', error: Object.assign(new Error(), { name: secret }), origin: secret },
      'event=main-process-failure origin=uncaughtException error=Error',
    ],
    [
      { kind: 'main', error: null, origin: 'uncaughtException' },
      'event=main-process-failure origin=uncaughtException error=Error',
    ],
  ]
  for (const [crash, line] of cases) assert.equal(crashLine(crash), line)
})

test('the log is its owner’s alone, starts over when it is full, and never writes through a link', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'crashes-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'logs/crashes.log')
  const now = new Date(0)
  for (const line of ['one', 'two']) appendCrash(log, line, { now })
  const stamp = '[1970-01-01T00:00:00.000Z]'
  assert.equal(readFileSync(log, 'utf8'), `${stamp} one\n${stamp} two\n`)
  assert.equal(statSync(log).mode & 0o777, 0o600)
  appendCrash(log, 'three', { now, mostBytes: 50 })
  assert.equal(readFileSync(log, 'utf8'), `${stamp} three\n`)

  const other = join(folder, 'diary.txt')
  writeFileSync(other, 'dear diary')
  for (const link of [symlinkSync, linkSync]) {
    rmSync(log)
    link(other, log)
    appendCrash(log, 'four')
  }
  appendCrash(folder, 'five')
  assert.equal(readFileSync(other, 'utf8'), 'dear diary')
})
