import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { createEnvironmentsFile } from './environments-file.ts'

let path: string
let lines: string[]
const open = () => createEnvironmentsFile({ path, now: () => 7, log: (line) => lines.push(line) })
const names = () => readdirSync(dirname(path))
const cab = { id: 'a', kind: 'remote', name: 'Cab', origin: 'https://cab.example' } as const
const places: EnvironmentsState = { environments: [cab], activeId: 'a' }

beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'places-')), 'data', 'environments.json')
  lines = []
})

test('places survive a restart in a file of their owner alone', () => {
  assert.deepEqual(open().read().environments, [])
  open().write(places)
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.deepEqual(open().read(), places)
  assert.deepEqual([names(), lines], [['environments.json'], []])
})

test('a file that isn’t understood, or only in part, is kept under another name before it is replaced', () => {
  const newer = '{"version":3,"places":["all of them"]}'
  const partly = JSON.stringify({ version: 2, environments: [cab, { id: 'b', kind: 'later' }], activeId: 'a' })
  const mistyped = JSON.stringify({ version: 2, environments: [{ ...cab, ssh: { target: 'me@cab', sshPort: '22' } }] })
  mkdirSync(dirname(path))
  for (const [old, known] of [
    [newer, 0],
    ['{"version":2,"envir', 0],
    [partly, 1],
    [mistyped, 1],
  ] as const) {
    writeFileSync(path, old)
    const file = open()
    assert.deepEqual([file.read().environments.length, names()], [known, ['environments.json']])
    for (const activeId of ['a', 'local']) file.write({ ...places, activeId })
    assert.deepEqual(names(), ['environments.json', 'environments.json.kept-7'])
    assert.equal(readFileSync(`${path}.kept-7`, 'utf8'), old)
    assert.equal(open().read().environments[0]?.name, 'Cab')
    assert.match(lines.splice(0).join('|'), /^[^|]*kept as .*\.kept-7$/)
    rmSync(`${path}.kept-7`)
  }
})

test('what the person did to the file meanwhile stops no save, and is kept', () => {
  mkdirSync(dirname(path))
  writeFileSync(path, '{"version":2,"envir')
  const file = open()
  file.read()
  rmSync(path)
  file.write(places)
  assert.deepEqual([names(), lines], [['environments.json'], []])

  const edited = readFileSync(path, 'utf8').replace('Cab', 'Taxi')
  writeFileSync(path, edited)
  file.write(places)
  assert.equal(readFileSync(`${path}.kept-7`, 'utf8'), edited)
})

test('what can’t even be read is kept too', () => {
  mkdirSync(join(path, 'something'), { recursive: true })
  const file = open()
  assert.deepEqual(file.read().environments, [])
  file.write(places)
  assert.deepEqual(readdirSync(`${path}.kept-7`), ['something'])
  assert.equal(open().read().activeId, 'a')
})

test('a failed write says what the person can do, and leaves the old file as it was', () => {
  const file = open()
  file.write(places)
  mkdirSync(`${path}.${process.pid}.tmp`)
  assert.throws(() => file.write({ ...places, activeId: 'local' }), {
    code: 'environments-save-failed',
    message: 'Could not save server connections on this computer. Please try again.',
  })
  assert.equal(open().read().activeId, 'a')
  assert.match(lines.join(), /^environments save failed: /)
})
