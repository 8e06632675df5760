import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createLaunchLog } from './launch-log.ts'

test('a server that writes without end can’t fill the disk, and the newest lines are there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'log-'))
  const { log, path } = createLaunchLog({ folder, now: () => 0, limitBytes: 1000 })
  writeFileSync(path, 'from an earlier launch\n')
  for (let line = 0; line < 500; line += 1) log(`line ${line}`)
  const names = readdirSync(folder)
  assert.deepEqual(names.sort(), ['server-before.log', 'server.log'])
  const text = names.map((name) => readFileSync(join(folder, name), 'utf8')).join('')
  assert.ok(text.length < 2200, `${text.length} bytes`)
  assert.match(text, /^\[1970-01-01T00:00:00\.000Z\] line \d+\n/)
  assert.match(readFileSync(path, 'utf8'), /\] line 499\n$/)
})

test('a log that can’t be written never fails', () => {
  const folder = mkdtempSync(join(tmpdir(), 'log-'))
  writeFileSync(join(folder, 'taken'), '')
  createLaunchLog({ folder: join(folder, 'taken') }).log('lost')
})
