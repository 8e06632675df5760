import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type DataDirLeaseRecord, newRecord } from './lease-record.ts'
import { inMacSyncedFolder, macMountIsLocal } from './mac-volume.ts'
import { linuxStat, madeUpMachine } from './made-up-machine.ts'
import { creationTimeNeeded, ownerIsAlive, sameMachine, windowsCreationFitsLease } from './owner-liveness.ts'
import { parseWmiDateTime, tasklistListsPid } from './windows-processes.ts'

type Verdict = 'alive' | 'dead' | 'other-machine' | 'refuse'
type Given = Parameters<typeof madeUpMachine>[1]

/** What another process on the machine makes of the record that process 42 wrote there, changed as given. */
function judge(platform: NodeJS.Platform, change: Partial<DataDirLeaseRecord>, given?: Given): Verdict {
  const record = { ...newRecord(madeUpMachine(platform)), ...change }
  const machine = madeUpMachine(platform, given)
  if (!sameMachine(machine, JSON.parse(JSON.stringify(record)), '/Users/me/.marlzelk')) return 'other-machine'
  try {
    return ownerIsAlive(machine, record) ? 'alive' : 'dead'
  } catch {
    return 'refuse'
  }
}

const elsewhere = { host: 'former-host' }
const rebooted = { boot: 'an-earlier-boot', uptime: 9_000_000 }
const oldRecord = { machine: undefined }
const otherId = { machine: 'b'.repeat(32) }
const macDisk = {
  df: 'Filesystem 512-blocks Used Available Capacity Mounted on\n/dev/disk3s1  100 50 50 50%  /\n',
  mount: '/dev/disk3s1 on / (apfs, local, journaled)\n',
}

const cases: [
  what: string,
  change: Partial<DataDirLeaseRecord>,
  given: Given,
  linux: Verdict,
  mac: Verdict,
  windows: Verdict,
][] = [
  ['its owner runs', {}, {}, 'alive', 'alive', 'alive'],
  ['its owner has gone', {}, { signal: 'ESRCH' }, 'dead', 'dead', 'dead'],
  ['another account runs it, or nothing can tell', {}, { signal: 'EPERM' }, 'alive', 'alive', 'alive'],
  ['the process table can’t be asked', {}, { signal: 'EIO' }, 'refuse', 'refuse', 'refuse'],
  ['an earlier boot, and a daemon has its id now', rebooted, { signal: 'EPERM' }, 'dead', 'dead', 'dead'],
  ['no boot id, but up for longer than now', { boot: null, uptime: 9_000_000 }, {}, 'dead', 'dead', 'dead'],
  [
    'no boot id, and this machine can’t tell its uptime',
    { boot: null },
    { uptime: Number.NaN },
    'alive',
    'alive',
    'alive',
  ],
  ['another machine with this name', otherId, {}, 'other-machine', 'other-machine', 'other-machine'],
  ['the host was renamed in this boot', elsewhere, {}, 'alive', 'alive', 'other-machine'],
  ['the host was renamed before a reboot', { ...elsewhere, ...rebooted }, {}, 'dead', 'dead', 'other-machine'],
  [
    'the same on a disk that others may use, too',
    { ...elsewhere, ...rebooted },
    { diskKind: 0x6969 },
    'other-machine',
    'dead',
    'other-machine',
  ],
  [
    'an old record from this boot',
    { ...elsewhere, ...oldRecord },
    { signal: 'ESRCH' },
    'dead',
    'dead',
    'other-machine',
  ],
  [
    'an old record from before a reboot, on this computer’s own disk',
    { ...elsewhere, ...oldRecord, ...rebooted },
    { programs: macDisk },
    'other-machine',
    'dead',
    'other-machine',
  ],
  [
    'the same by a writer that could not read its id',
    { ...elsewhere, ...rebooted, machine: null },
    { programs: macDisk },
    'other-machine',
    'other-machine',
    'other-machine',
  ],
]

test('a record is judged by what each system can prove, and stays in force when in doubt', () => {
  for (const [what, change, given, ...expected] of cases) {
    // Windows never has a boot id.
    const windows = { ...change, boot: null }
    assert.deepEqual(
      [judge('linux', change, given), judge('darwin', change, given), judge('win32', windows, given)],
      expected,
      what,
    )
  }
})

test('on Linux, a container’s processes are its own, and a process id is told from its next user', () => {
  const stat = (facts: Parameters<typeof linuxStat>[0]) => ({ texts: { '/proc/42/stat': linuxStat(facts) } })
  const linux: [Partial<DataDirLeaseRecord>, Given, Verdict][] = [
    [{ ns: '999' }, {}, 'other-machine'],
    [{ ns: '999', ...rebooted }, {}, 'dead'],
    [{}, stat({ start: 701 }), 'dead'],
    [{ ns: null }, stat({ start: 701 }), 'alive'],
    [{}, stat({ state: 'Z' }), 'dead'],
    [{}, stat({ state: 'Z', threads: 2 }), 'alive'],
    // In a container the machine id is the image's.
    [otherId, { texts: { '/.dockerenv': '' } }, 'alive'],
  ]
  for (const [change, given, verdict] of linux)
    assert.equal(judge('linux', change, given), verdict, JSON.stringify([change, given]))
})

test('on Windows, the process list and the time of creation decide, whichever program can tell', () => {
  const row = '\uFEFF"node.exe","42","Console","1","50,000 K"\r\n'
  const notice = '\r\nINFO: No tasks are running which match the specified criteria.\r\n'
  const wmic = (time: string) => `\r\r\nNode,CreationDate\r\r\nPC,${time}\r\r\n`
  const windows: [Given, Verdict][] = [
    [{ signal: 'EPERM', programs: { tasklist: notice } }, 'dead'],
    [{ signal: 'EPERM', programs: { tasklist: row } }, 'alive'],
    [{ signal: 'EPERM', programs: { tasklist: ' \r\n', powershell: '' } }, 'dead'],
    [{ signal: 'EPERM', programs: { powershell: '1\r\n' } }, 'alive'],
    [{ programs: { wmic: wmic('20251116133320.012000+000') } }, 'alive'],
    [{ programs: { wmic: wmic('20251116143350.000000+060') } }, 'dead'],
    [{ programs: { 'powershell creation': '1763300060000\r\n' } }, 'dead'],
    [{ programs: { wmic: 'Node,CreationDate', 'powershell creation': '-1' } }, 'alive'],
  ]
  for (const [given, verdict] of windows) assert.equal(judge('win32', {}, given), verdict, JSON.stringify(given))

  assert.equal(tasklistListsPid('\r\n \r\n'), undefined)
  assert.equal(parseWmiDateTime('20251116123456.789012+060'), Date.UTC(2025, 10, 16, 11, 34, 56, 789))
  assert.equal(parseWmiDateTime('20251116123456.789012-300'), Date.UTC(2025, 10, 16, 17, 34, 56, 789))
  assert.equal(parseWmiDateTime('20251116123456.789012+60'), undefined)
  assert.deepEqual(
    [4_999, 5_000].map((late) => windowsCreationFitsLease(1000 + late, 1000)),
    [true, false],
  )
  assert.deepEqual(
    [undefined, 0, 77, 42].map((parent) => creationTimeNeeded('win32', 42, parent)),
    [true, true, true, false],
  )
})

test('a Mac’s folder is its own only on a local disk that nothing syncs', () => {
  const df = (mountPoint: string) =>
    `Filesystem 512-blocks Used Available Capacity  Mounted on\n//me@nas/my files  10 5 5 50%    ${mountPoint}\n`
  const mounts: [string, string, boolean][] = [
    [df('/System/Volumes/Data'), '/dev/disk3s1 on /System/Volumes/Data (apfs, local, journaled)', true],
    [df('/Volumes/Files on NAS'), '//me@nas/f on /Volumes/Files on NAS (smbfs, nodev, mounted by me)', false],
    [df('/Volumes/Backup (local)'), '/dev/disk4 on /Volumes/Backup (local) (apfs, local, nodev)', true],
    [df('/Volumes/Backup (local)'), '//nas/b on /Volumes/Backup (local) (smbfs, nodev)', false],
    [df('/a'), '/dev/disk4 on /a (apfs, local)\n/dev/disk5 on /a (apfs, local)', false],
    [df('/a'), '', false],
    ['df: /x: No such file or directory', '/dev/disk3s1 on / (apfs, local)', false],
  ]
  for (const [output, table, local] of mounts) assert.equal(macMountIsLocal(output, table), local, output + table)

  const synced = ['Library/Mobile Documents/com~apple~CloudDocs/x', 'library/cloudstorage/Box', 'Library/CloudStorage']
  for (const folder of synced) assert.ok(inMacSyncedFolder(`/Users/me/${folder}`, '/Users/me'), folder)
  for (const path of [
    '/Users/me/Library/CloudStorageOld',
    '/Users/me/.marlzelk',
    '/Users/you/Library/CloudStorage/Box',
  ])
    assert.ok(!inMacSyncedFolder(path, '/Users/me'), path)
})
