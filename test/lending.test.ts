import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { dayClock } from '../desktop/ground/clock.ts'
import { createFolderLook } from '../desktop/lending/grants/folders.ts'
import { createJobProcess } from '../desktop/lending/jobs/job-process.ts'
import { createSharedJobs } from '../desktop/lending/jobs/shared-jobs.ts'
import { createSecrets } from '../platform/linux/bus/secrets.ts'
import { createStartChild } from '../platform/linux/children/start-child.ts'
import { until } from './support/app.ts'
import { createMadeUpLending } from './support/made-up-lending.ts'
import { startSession } from './support/session.ts'

test('with a real keyring, real folders and a real shell, My Cloud’s bots work here until the person pauses', async (t) => {
  const lending = await createMadeUpLending(t, { clock: { ...dayClock, pass: sleep } })
  const { home, folder, facts, places, told, tell, path } = lending
  const session = await startSession(t, folder)
  mkdirSync(join(home, '.ssh'))
  writeFileSync(join(home, '.ssh/id_ed25519'), 'KEY')
  const jobs = createJobProcess({
    startChild: createStartChild({ log() {} }),
    log() {},
    env: { ...process.env, HOME: home, SHELL: '/bin/sh' },
  })
  t.after(jobs.close)
  const needs = {
    secrets: createSecrets({ bus: session.connect(), folder, app: 'com.example.app', env: {}, log() {} }),
    lookAtFolder: createFolderLook({ jobs, home }),
    execute: createSharedJobs({ jobs, home, protectedPaths: () => [join(home, '.ssh'), `${folder}/data`] }),
  }
  facts.status = 'connected'
  const sharing = await lending.open(needs)
  await until('My Cloud', () => sharing.cloudState(places.cloud).connected)
  const connects = told.filter(({ name, route }) => name === 'cloud' && route === 'connect')
  const { folders, terminal, internet, platform } = Object(connects[0]?.body)
  assert.deepEqual([connects.length, folders.length, terminal, internet, platform], [1, 1, true, false, 'linux'])
  assert.deepEqual([folders[0].name, folders[0].write], ['home', true])

  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
  assert.match(await tell('cloud', 'write notes/a.md Hello'), /"written":true/)
  assert.equal(await tell('cloud', 'run cat notes/a.md'), 'Hello')
  assert.match(await tell('cloud', 'read .ssh/id_ed25519'), /cannot be accessed/)
  assert.equal(statSync(path).mode & 0o777, 0o600)
  const saved = readFileSync(path, 'utf8')
  for (const { secret } of told) assert.equal(saved.includes(secret ?? ''), false)

  const begun = Date.now()
  const slept = tell('cloud', 'run sleep 60')
  await until('the command', () => sharing.busy())
  sharing.pause()
  await until('its end', () => !sharing.busy())
  assert.ok(Date.now() - begun < 50_000, 'it would have ended by itself')
  await slept
  const after = told.filter(({ name }) => name === 'cloud')
  assert.deepEqual([after.at(-1)?.route, after.at(-1)?.body], ['disconnect', {}])
  sharing.close()
  const again = await lending.open(needs)
  await sleep(1_500)
  assert.deepEqual([again.paused(), told.filter(({ name }) => name === 'cloud').length], [true, after.length])
})
