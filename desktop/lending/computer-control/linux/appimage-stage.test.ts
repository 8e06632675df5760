import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeLeftStages, removeStage, SHIPPED_DRIVER, stageDriver } from './appimage-stage.ts'
import { ownFolder } from './made-up-driver.ts'

const digest = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex')
const gone = 2 ** 22 + 1

test('the digests are those of the files that the app ships', () => {
  const shipped = join(import.meta.dirname, '../../../../cua-linux-x64')
  const files = readdirSync(shipped).map((name) => [name, digest(readFileSync(join(shipped, name)))])
  assert.deepEqual(Object.fromEntries(files), SHIPPED_DRIVER)
})

test('a driver leaves an AppImage whole or not at all, and its copy goes with the launch', (t) => {
  const [resources, temporary] = [ownFolder(t), ownFolder(t)]
  const shipped = join(resources, 'cua-linux-x64')
  mkdirSync(shipped)
  writeFileSync(join(shipped, 'cua-driver'), 'driver')
  const files = { 'cua-driver': digest('driver') }
  const stage = stageDriver({ resources, temporary, files })
  assert.equal(readFileSync(stage.driverPath, 'utf8'), 'driver')
  removeStage(stage, temporary)
  removeStage(stage, temporary)
  assert.deepEqual(readdirSync(temporary), [])

  assert.throws(() => stageDriver({ resources, temporary, files: { 'cua-driver': digest('other') } }), /integrity/)
  rmSync(join(shipped, 'cua-driver'))
  symlinkSync('/bin/sh', join(shipped, 'cua-driver'))
  assert.throws(() => stageDriver({ resources, temporary, files }), /must be a regular file/)
  assert.throws(() => stageDriver({ resources: 'here', temporary, files }), /must be absolute/)
  assert.deepEqual(readdirSync(temporary), [])

  const elsewhere = { directory: join(resources, 'marlzelk-cua-linux-x64-1-abcdef'), driverPath: '' }
  assert.throws(() => removeStage(elsewhere, temporary), /unexpected/)
  const replaced = { directory: join(temporary, 'marlzelk-cua-linux-x64-1-abcdef'), driverPath: '' }
  symlinkSync(resources, replaced.directory)
  assert.throws(() => removeStage(replaced, temporary), /replaced/)
  assert.ok(existsSync(resources))
})

test('a copy of the driver runs the app’s own program, and nothing that somebody put beside it', (t) => {
  const resources = join(import.meta.dirname, '../../../..')
  const temporary = ownFolder(t)
  mkdirSync(join(temporary, 'node_modules/.bin'), { recursive: true })
  writeFileSync(join(temporary, 'node_modules/.bin/node'), '#!/bin/sh\necho another', { mode: 0o755 })
  const { driverPath } = stageDriver({ resources, temporary })
  const version = (env: NodeJS.ProcessEnv) => spawnSync(driverPath, ['--version'], { env, encoding: 'utf8' }).stdout
  assert.match(version({ MARLZELK_APP_FOLDER: resources }), /^cua-driver \d/)
  assert.equal(version({}), '')
})

test('what earlier launches left is removed, and nothing that could be in use or somebody else’s', (t) => {
  const temporary = ownFolder(t)
  const files = { 'cua-driver': digest('driver') }
  const make = (name: string, { content = 'driver', mode = 0o700, more = false } = {}) => {
    const folder = join(temporary, `marlzelk-cua-linux-x64-${name}`)
    mkdirSync(folder)
    writeFileSync(join(folder, 'cua-driver'), content)
    chmodSync(join(folder, 'cua-driver'), 0o755)
    if (more) writeFileSync(join(folder, 'more'), '')
    chmodSync(folder, mode)
    return folder
  }
  const left = make(`${gone}-aaaaaa`)
  make(`${process.pid}-bbbbbb`)
  make('cccccc')
  make(`${gone}-dddddd`, { content: 'other' })
  make(`${gone}-eeeeee`, { mode: 0o755 })
  make(`${gone}-ffffff`, { more: true })
  const used = make(`${gone}-gggggg`)
  const processes = ownFolder(t)
  mkdirSync(join(processes, '12'))
  symlinkSync(`${used}/cua-driver (deleted)`, join(processes, '12/exe'))

  assert.deepEqual(removeLeftStages({ temporary, files, processes: '/nowhere' }), [])
  assert.deepEqual(removeLeftStages({ temporary, files, processes }), [left])
  const later = Date.now() + 601_000
  assert.deepEqual(removeLeftStages({ temporary, files, processes, now: later }), [
    join(temporary, 'marlzelk-cua-linux-x64-cccccc'),
  ])
})
