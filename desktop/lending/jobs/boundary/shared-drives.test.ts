import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isSystemDrive, linuxDrive, parseMountInfo, shareableDrive } from './shared-drives.ts'

const mounts = parseMountInfo(
  [
    ['/', 'ext4'],
    ['/boot/efi', 'vfat'],
    ['/run/user/1000', 'tmpfs'],
    ['/data', 'ext4'],
    ['/mnt/backup\\040disk', 'xfs'],
    ['/media/me/USB', 'exfat'],
    ['/var/lib/postgres', 'ext4'],
    ['/srv/overlay', 'overlay'],
    ['/mnt/hidden', 'ext4'],
    ['/mnt/hidden', 'tmpfs'],
    ['/usrdata', 'ext4'],
  ]
    .map(([place, type]) => `25 1 259:2 / ${place} rw,relatime shared:1 - ${type} /dev/nvme0n1p2 rw`)
    .concat('garbage line without separator', '')
    .join('\n'),
)

test('on Linux, real disks count as drives where they are mounted, but for those of the system and those out of sight', () => {
  const drives = mounts.filter(({ mountPoint }) => linuxDrive(mountPoint, mounts)).map(({ mountPoint }) => mountPoint)
  assert.deepEqual(drives, ['/data', '/mnt/backup disk', '/media/me/USB', '/usrdata'])
  assert.deepEqual([linuxDrive('/data/sub', mounts), linuxDrive('/nowhere', mounts)], [false, false])
})

test('each system has drives of its own form', () => {
  for (const [platform, path, expected] of [
    ['linux', '/data', true],
    ['freebsd', '/data', false],
    ['darwin', '/Volumes/External2TB', true],
    ['darwin', '/Volumes', false],
    ['darwin', '/Volumes/External2TB/Folder', false],
    ['darwin', '/', false],
    ['darwin', 'relative', false],
    ['win32', 'D:\\', true],
    ['win32', 'd:\\', true],
    ['win32', 'D:', false],
    ['win32', 'D:\\Folder', false],
    ['win32', '\\\\server\\share', false],
  ] as const)
    assert.equal(
      shareableDrive(path, platform, () => mounts),
      expected,
      `${platform} ${path}`,
    )
  assert.equal(
    shareableDrive('/data', 'linux', () => []),
    false,
  )
  assert.equal(isSystemDrive('/', 'linux'), false)
})
