import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createSchemes } from '../bus/scheme.ts'
import { makePrivate } from './config-folder.js'

test('where a session lets everybody write to new files, nobody else can change what the app reads or runs', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const before = process.umask(0)
  t.after(() => {
    process.umask(before)
    rmSync(home, { recursive: true })
  })
  makePrivate(join(home, '.config/App'))
  const schemes = createSchemes({
    entry: 'app',
    name: 'App',
    icon: '',
    command: ['app'],
    env: { XDG_DATA_HOME: join(home, '.local/share'), XDG_CONFIG_HOME: join(home, '.config') },
    log: assert.fail,
  })
  schemes.claimScheme('app')
  const open = readdirSync(home, { recursive: true }).filter((name) => statSync(join(home, `${name}`)).mode & 0o022)
  assert.deepEqual(open, [])
})
