import { openDisk } from '../../desktop/files-sync/disk/disk.ts'
import type { Watch } from '../../desktop/files-sync/disk/watch-folders.ts'
import { landChanges } from '../../desktop/lending/away/land-changes.ts'
import { repositoryIn } from '../../desktop/lending/away/repository.ts'
import type { MemoryChild } from '../../platform/memory/children.ts'

/** The disk's own process of shared files, within this one. */
export function runDisk(child: MemoryChild, watch: Watch) {
  const { hear, close } = openDisk({
    post: (message) => void (child.running && child.post(message)),
    stateFile: child.options.args?.[0] ?? '',
    lent: { landChanges, repositoryIn },
    watch,
  })
  child.listen(hear)
  child.atEnd(close)
  child.post('ready')
}
