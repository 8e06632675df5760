import { posix } from 'node:path'
import { ifPossible, type Machine } from './machine.ts'

/** Local disks that other Macs write to all the same: iCloud Drive, and the folders of other sync services. */
const MAC_SYNCED_FOLDERS = ['Library/Mobile Documents', 'Library/CloudStorage']

/** Whether only this Mac can have written to a folder. Any doubt is a no. */
export function onLocalUnsyncedMacVolume({ files, home, run }: Machine, dir: string): boolean {
  const local = ifPossible(() => {
    const folder = files.realPath(dir)
    const homes = [home(), ifPossible(() => files.realPath(home())) ?? home()]
    if (homes.some((each) => inMacSyncedFolder(folder, each))) return false
    return macMountIsLocal(run('/bin/df', ['-P', folder]), run('/sbin/mount', []))
  })
  return local ?? false
}

export function inMacSyncedFolder(path: string, home: string): boolean {
  const inside = path.toLowerCase()
  return MAC_SYNCED_FOLDERS.some((folder) => {
    const root = posix.join(home, folder).toLowerCase()
    return inside === root || inside.startsWith(`${root}/`)
  })
}

/** Reads the folder's mount point from `df`, and from the table of mounts whether that is a disk of this Mac. */
export function macMountIsLocal(dfOutput: string, mountTable: string): boolean {
  const [, row, ...more] = dfOutput.trimEnd().split('\n')
  const mountPoint = /^.+?\s\d+\s+\d+\s+\d+\s+\d+%\s+(\/.*)$/.exec(row ?? '')?.[1]
  if (!mountPoint || more.length > 0) return false
  const marker = ` on ${mountPoint} (`
  const [mount, ...others] = mountTable.split('\n').filter((line) => line.includes(marker) && line.endsWith(')'))
  if (!mount || others.length > 0) return false
  const options = mount.slice(mount.indexOf(marker) + marker.length, -1)
  return options.split(', ').includes('local')
}
