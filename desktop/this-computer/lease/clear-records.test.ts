import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { beforeEach, test } from 'node:test'
import {
  clearRecordsAnotherMachineLeftInOwnFolder,
  clearRecordsFromEarlierRunOfThisContainer,
  clearRecordsFromOtherMachines,
} from './clear-records.ts'
import { acquireDataDirLease } from './data-dir-lease.ts'
import { type DataDirLeaseRecord, newRecord } from './lease-record.ts'
import { madeUpMachine } from './made-up-machine.ts'
import { acquireOwnFolderLease, ownFolder } from './own-folder-lease.ts'

let dataDir: string
let own: string
let lease: string
let childLease: string
let recovery: string

beforeEach(() => {
  dataDir = join(mkdtempSync(join(tmpdir(), 'lease-')), '.marlzelk')
  own = join(`${dataDir}-profiles`, 'second')
  mkdirSync(join(own, '.marlzelk-server-child'), { recursive: true })
  lease = join(own, 'marlzelk-server.lease')
  childLease = join(own, '.marlzelk-server-child', 'marlzelk-server.lease')
  recovery = `${lease}.reap-${'0'.repeat(36)}`
})

const here = madeUpMachine('linux')
const record = (change: Partial<DataDirLeaseRecord> = {}) => ({ ...newRecord(here), ...change })
const elsewhere = (change = {}) => record({ host: 'elsewhere', boot: 'its-own', machine: 'b'.repeat(32), ...change })
const put = (path: string, value: unknown) => writeFileSync(path, JSON.stringify(value))
const putAll = (value: unknown) => {
  for (const path of [lease, childLease, recovery]) put(path, value)
}

test('a volume that moved to this machine is freed of the other’s records, and of no other', () => {
  putAll(elsewhere({ pid: 77 }))
  const half = `${recovery}.candidate-77-x`
  writeFileSync(half, '{"version":1,')
  assert.deepEqual(
    clearRecordsFromOtherMachines(own, here),
    [lease, childLease, recovery].map((path) => ({ path, host: 'elsewhere', pid: 77 })),
  )
  assert.deepEqual([lease, childLease, recovery, half].map(existsSync), [false, false, false, true])
  putAll(record())
  assert.deepEqual(clearRecordsFromOtherMachines(own, here), [])
  assert.deepEqual(clearRecordsFromOtherMachines(join(own, 'missing'), here), [])
  writeFileSync(lease, 'no record')
  assert.throws(() => clearRecordsFromOtherMachines(own, here), /lease is invalid/)
  assert.equal(readFileSync(lease, 'utf8'), 'no record')
})

test('a container that starts again clears what its earlier run left', () => {
  const cases: [Partial<DataDirLeaseRecord>, boolean][] = [
    [{ ns: '999' }, true],
    [{ ns: '999', host: 'another-container' }, false],
    [{ ns: '999', boot: 'an-earlier-boot' }, false],
    [{}, false],
    [{ ns: null }, false],
  ]
  for (const [change, cleared] of cases) {
    put(lease, record(change))
    assert.equal(clearRecordsFromEarlierRunOfThisContainer(own, here).length, Number(cleared), JSON.stringify(change))
  }
  put(lease, record({ ns: '999' }))
  assert.deepEqual(clearRecordsFromEarlierRunOfThisContainer(own, madeUpMachine('darwin')), [])
})

test('in this computer’s own folder only a record that names another machine by its id goes', () => {
  const clear = (value: unknown, { local = true, machine = here } = {}) => {
    putAll(value)
    let asked = 0
    const isLocal = () => {
      asked++
      return local
    }
    return [clearRecordsAnotherMachineLeftInOwnFolder(own, { local: isLocal, machine }).length, asked]
  }
  assert.deepEqual(clear(elsewhere()), [3, 1])
  assert.deepEqual(clear(elsewhere(), { local: false }), [0, 1])
  for (const machine of [null, undefined, record().machine])
    assert.deepEqual(clear(elsewhere({ machine })), [0, 0], String(machine))
  assert.deepEqual(clear(elsewhere(), { machine: madeUpMachine('linux', { texts: { '/.dockerenv': '' } }) }), [0, 0])

  const df = 'Filesystem 512-blocks Used Available Capacity Mounted on\n/dev/disk3s1  100 50 50 50%  /\n'
  const mac = madeUpMachine('darwin', { programs: { df, mount: '/dev/disk3s1 on / (apfs, local)' } })
  for (const [machine, count] of [
    [mac, 3],
    [here, 0],
  ] as const) {
    putAll(elsewhere())
    assert.equal(clearRecordsAnotherMachineLeftInOwnFolder(own, { machine }).length, count, machine.platform)
  }
})

test('the app’s own folders are told from all others', () => {
  const mine = [`${dataDir}-clean`, own, own + sep, join(own, '..', 'default')]
  const others = [
    dataDir,
    `${dataDir}-clean-2`,
    `${dataDir}-profiles`,
    join(own, 'in'),
    join(own, '..', 'Not An Id'),
    '',
  ]
  assert.deepEqual(
    mine.filter((dir) => !ownFolder(dataDir, dir)),
    [],
  )
  assert.deepEqual(
    others.filter((dir) => ownFolder(dataDir, dir)),
    [],
  )
  assert.equal(ownFolder('', own), false)
})

test('an own folder is cleared before its lease is taken, and the log says of what', () => {
  const take = (dir: string) => {
    const lines: string[] = []
    const clear: typeof clearRecordsAnotherMachineLeftInOwnFolder = (folder, options) =>
      clearRecordsAnotherMachineLeftInOwnFolder(folder, { ...options, local: () => true, machine: here })
    const acquire: typeof acquireDataDirLease = (folder, options) =>
      acquireDataDirLease(folder, { ...options, machine: here })
    try {
      acquireOwnFolderLease(dir, { dataDir, log: (line) => lines.push(line), acquire, clear }).release()
      return { lines }
    } catch (error) {
      return { lines, refusal: (error as Error).message }
    }
  }
  put(lease, elsewhere({ pid: 77 }))
  assert.deepEqual(take(own), {
    lines: [`lease: removed ${lease}, left by another computer (elsewhere, process 77); ${own} is this computer's own`],
  })

  put(lease, elsewhere())
  writeFileSync(childLease, '{not json')
  const { lines, refusal = '' } = take(own)
  assert.match(lines[0] ?? '', /^lease: removed /)
  assert.equal(lines[1]?.startsWith(`lease: could not clear another computer's records in ${own} (The Marlzelk`), true)
  assert.match(refusal, /lease is invalid/)

  const named = join(dataDir, '..', 'shared')
  mkdirSync(named)
  put(join(named, 'marlzelk-server.lease'), elsewhere())
  const shared = take(named)
  assert.deepEqual([shared.lines, /owned by a process on another machine/.test(shared.refusal ?? '')], [[], true])
})
