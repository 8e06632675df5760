import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { findProgram } from './find-program.ts'
import { startScript } from './start-script.ts'

test('a proxy or a port that is set for every browser keeps nobody from this computer’s server, and opens no page to others', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-start-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [launcher = '', engine = '', other = '', settings = ''] = ['launcher', 'engine', 'other', 'settings'].map(
    (name) => join(folder, name),
  )
  for (const program of [launcher, engine, other])
    writeFileSync(program, `#!/bin/sh\nprintf '%s|' "$0" "$@" "$(ulimit -c)"`, { mode: 0o755 })
  mkdirSync(settings)
  writeFileSync(join(settings, 'README'), 'exit 1')
  const flags =
    '--proxy-server=http://proxy:80 --no-proxy-server --disable-extensions --remote-debugging-port=1 --disable-pings'
  writeFileSync(join(settings, 'own'), `export CHROMIUM_FLAGS="$CHROMIUM_FLAGS ${flags}"`)

  // As where the memory of programs that crash is kept.
  const script = `ulimit -Sc $(ulimit -Hc)\n${startScript({ launcher, settings, engine })}`
  const started = (program: string) =>
    spawnSync('/bin/sh', ['-c', script, program, '--a=b c'], { encoding: 'utf8' }).stdout
  assert.equal(started(launcher), `${engine}|--disable-pings|--a=b c|0|`)
  assert.equal(started(other), `${other}|--a=b c|0|`)
})

test('a folder of the browser’s name is not the browser', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-start-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'chromium'))
  writeFileSync(join(folder, 'google-chrome'), '', { mode: 0o755 })
  process.env.PATH = folder
  assert.equal(findProgram(), join(folder, 'google-chrome'))
})
