import { readFileSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { parse, posix, win32 } from 'node:path'
import { identityOf } from './identity.ts'

/** Those that live on a real disk or a network share. */
const LINUX_DISK_FILESYSTEMS = new Set([
  'ext2',
  'ext3',
  'ext4',
  'xfs',
  'btrfs',
  'zfs',
  'f2fs',
  'jfs',
  'reiserfs',
  'ntfs',
  'ntfs3',
  'fuseblk',
  'fuse.ntfs-3g',
  'fuse.exfat',
  'exfat',
  'vfat',
  'msdos',
  'hfsplus',
  'udf',
  'iso9660',
  'nfs',
  'nfs4',
  'cifs',
  'smb3',
])

/** A disk that is mounted in one of these is a part of the system. */
const LINUX_SYSTEM_DIRECTORIES = [
  '/boot',
  '/efi',
  '/usr',
  '/var',
  '/etc',
  '/opt',
  '/bin',
  '/sbin',
  '/lib',
  '/lib32',
  '/lib64',
  '/root',
  '/proc',
  '/sys',
  '/dev',
  '/run/user',
  '/snap',
]

interface Mount {
  readonly mountPoint: string
  readonly filesystem: string
}

/** Reads the system's list of what is mounted where, a line for each. */
export function parseMountInfo(text: string): Mount[] {
  return text.split('\n').flatMap((line) => {
    const [where = '', what] = line.split(/ - (.*)/)
    const mountPoint = where.split(' ')[4]
    const filesystem = what?.split(' ')[0]
    if (mountPoint === undefined || !filesystem) return []
    const unescaped = mountPoint.replace(/\\([0-7]{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)))
    return [{ mountPoint: unescaped, filesystem }]
  })
}

/** Nothing where the list can't be read: then no folder counts as a drive. */
function readLinuxMounts(): Mount[] {
  try {
    return parseMountInfo(readFileSync('/proc/self/mountinfo', 'utf8'))
  } catch {
    return []
  }
}

export function linuxDrive(canonical: string, mounts: readonly Mount[]): boolean {
  const isSystem = LINUX_SYSTEM_DIRECTORIES.some((path) => canonical === path || canonical.startsWith(`${path}/`))
  if (canonical === '/' || isSystem) return false
  // Of several disks at one place, only the last one is seen.
  const seen = mounts.findLast(({ mountPoint }) => mountPoint === canonical)
  return seen !== undefined && LINUX_DISK_FILESYSTEMS.has(seen.filesystem)
}

/** Whether a drive that may be lent whole begins at this path, on which no link is. */
export function shareableDrive(
  canonical: string,
  platform: NodeJS.Platform = process.platform,
  readMounts = readLinuxMounts,
): boolean {
  if (platform === 'win32') return /^[a-z]:\\$/i.test(canonical)
  if (!posix.isAbsolute(canonical)) return false
  if (platform === 'darwin') return posix.dirname(canonical) === '/Volumes' && posix.basename(canonical) !== ''
  return platform === 'linux' && linuxDrive(canonical, readMounts())
}

/** Whether it is the whole drive from which Windows runs, with the person's home folder. */
export function isSystemDrive(target: string, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== 'win32') return false
  try {
    const path = realpathSync.native(target)
    const rootOfHome = parse(realpathSync.native(homedir())).root
    const [one, other] = [path, rootOfHome].map((root) => identityOf(statSync(root, { bigint: true })))
    return path === win32.parse(path).root && one === other
  } catch {
    return false
  }
}
