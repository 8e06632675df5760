import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { macosHelper } from './macos-helper.ts'
import type { SpeechWishes, StartHelper } from './speech.ts'
import { windowsHelper } from './windows-helper.ts'

const nothing: SpeechWishes = { endpointMs: 0, finishOnRelease: [] }

function folders() {
  const root = mkdtempSync(join(tmpdir(), 'helpers-'))
  const temp = join(root, 'temp')
  mkdirSync(temp)
  return {
    root,
    temp,
    program(path: string, script: string) {
      writeFileSync(join(root, path), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
      return join(root, path)
    },
  }
}

/** Runs a helper to its end. Answers all that it told. */
async function run(
  startHelper: StartHelper,
  wishes = nothing,
  then: (helper: ReturnType<StartHelper>) => void = () => {},
) {
  const told: unknown[] = []
  const helper = startHelper(wishes, {
    line: (text) => told.push(text),
    exited: (code) => told.push(code),
    failed: (reason) => told.push(reason),
  })
  then(helper)
  await helper.ended
  return told
}

/** Pauses within a letter, and ends within a line. */
const speak = (to = '') => `printf '{"text":"caf\\303' ${to}; sleep 0.2; printf '\\251"}\\n{"te' ${to}`

test('on macOS, the helper is opened as an app of its own, and knows by a pipe whether this one lives', async () => {
  const { root, temp, program } = folders()
  const open = program(
    'open',
    `printf '%s\\n' "$@" > ${root}/args
     for last; do :; done
     stat -c '%F %a' "$last" > ${root}/pipe
     ${speak('>> "$5"')}
     while [ ! -e "\${last%/*}/finish" ]; do sleep 0.02; done
     dd if="$last" iflag=nonblock count=1 2>&1 | head -1 >> ${root}/pipe
     exit 3`,
  )
  const bundle = '/Apps/Marlzelk Speech.app'
  const told = await run(
    macosHelper({ open, bundle, temp }),
    { endpointMs: 900, finishOnRelease: ['control', 'option'] },
    (helper) => helper.finish(),
  )
  // The letter that came in two pieces is whole, and the line without an end is none.
  assert.deepEqual(told, ['{"text":"café"}', 3])
  const args = readFileSync(join(root, 'args'), 'utf8').trim().split('\n')
  const own = String(args[4]).replace('/stdout.ndjson', '')
  assert.deepEqual(args.join(' ').replaceAll(own, '~').split(' --args '), [
    `-n -g -W -o ~/stdout.ndjson --stderr ~/stderr.log ${bundle}`,
    '--endpoint-ms 900 --finish-on-release control,option --stop-file ~/stop --finish-file ~/finish --lifeline-file ~/owner.pipe',
  ])
  // There is nothing to read, but no end either: the app lives.
  assert.match(readFileSync(join(root, 'pipe'), 'utf8'), /^fifo 600\n.*temporarily unavailable\n$/)
  assert.deepEqual(readdirSync(temp), [])
})

test('on macOS, a helper that is stopped before it runs never does, and one that can’t start says so', async () => {
  const { root, temp, program } = folders()
  const open = program('open', `touch ${root}/opened`)
  await run(macosHelper({ open, bundle: 'a', temp }), nothing, (helper) => {
    helper.stop()
    assert.deepEqual(readdirSync(temp), [])
  })
  assert.equal(existsSync(join(root, 'opened')), false)
  assert.deepEqual(await run(macosHelper({ open: join(root, 'missing'), bundle: 'a', temp })), ['helper-start-failed'])
  const build = () => Promise.reject(new Error('no compiler'))
  assert.deepEqual(await run(macosHelper({ open, bundle: 'a', temp, build })), ['helper-build-failed'])
  assert.deepEqual(readdirSync(temp), [])
  assert.throws(() => macosHelper({ open, bundle: 'a', temp: join(root, 'missing') })(nothing, {} as never), /ENOENT/)
})

test('on Windows, a script listens until its input says "finish", ends, or it is stopped', async () => {
  const { root, temp, program } = folders()
  const resources = join(import.meta.dirname, '../resources')
  const folder = 'System32/WindowsPowerShell/v1.0'
  mkdirSync(join(root, folder), { recursive: true })
  const missing = windowsHelper({ resources, temp, systemRoot: root })
  assert.deepEqual((await run(missing))[0], 'helper-start-failed')
  program(
    `${folder}/powershell.exe`,
    `printf '%s ' "$@" > ${root}/args; ls "\${7%/*}" >> ${root}/args; ${speak()}; read word; printf ':%s' "$word"; exit 1`,
  )
  const startHelper = windowsHelper({ resources, temp, systemRoot: root })
  const told = await run(startHelper, { endpointMs: 900, finishOnRelease: [] }, (helper) => helper.finish())
  assert.deepEqual(told, ['{"text":"café"}', '{"te:finish', 1])
  assert.match(
    readFileSync(join(root, 'args'), 'utf8'),
    /^-NoLogo -NoProfile -NonInteractive -ExecutionPolicy Bypass -File \S+ -EndpointMs 900 speech-helper-onecore.ps1\nspeech-helper.ps1\n$/,
  )
  assert.equal((await run(startHelper, nothing, (helper) => helper.stop())).at(-1), null)
  assert.deepEqual(readdirSync(temp), [])
  const noScripts = windowsHelper({ resources: root, temp, systemRoot: root })
  assert.deepEqual(await run(noScripts), ['helper-start-failed'])
  assert.deepEqual(readdirSync(temp), [])
})
