import { existsSync, readdirSync, utimesSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { TestContext } from 'node:test'
import { createCloudPowerGate } from '../../desktop/cloud/clouds/power-gate.ts'
import { openCloudFiles } from '../../desktop/files-sync/cloud-files.ts'
import type { CloudFilesState } from '../../desktop/files-sync/files-state.ts'
import type { LentFolder, LentNow } from '../../desktop/files-sync/lent-copies/lending.ts'
import { foldersAndCloud } from '../../desktop/files-sync/made-up-folders.ts'
import { createChildren } from '../../platform/memory/children.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { runDisk } from './run-disk.ts'

export const LONG_AGO = new Date(2020, 0, 1)

/** Files on a computer whose Cloud answers in this process. */
export async function computerWithFolders(t: TestContext) {
  const sides = await foldersAndCloud(t)
  const { home, cloud, world } = sides
  const children = createChildren((child) => runDisk(child, () => () => {}))
  const clock = createMadeUpClock()
  const power = createCloudPowerGate()
  const said: string[] = []
  const site = { origin: cloud.origin as string | undefined, online: true }
  const seen: CloudFilesState[] = []
  /** What My Cloud is lent, and what else lending was asked for. */
  const lending = {
    place: 'my-cloud',
    lent: undefined as LentNow | undefined,
    takesMore: true,
    asked: [] as { readonly pcPath: string; readonly write: boolean }[],
    /** Lends these folders alone. */
    lend(...folders: readonly LentFolder[]) {
      lending.lent = { lendingId: String(folders.length), folders, protectedPaths: [join(home, 'app')] }
    },
  }
  const open = () =>
    openCloudFiles({
      ...sides,
      folder: join(home, 'app/cloud-sync'),
      documentsDir: join(home, 'Documents'),
      homeDir: home,
      hostname: 'Laptop',
      ownFolders: () => [join(home, 'app')],
      cloudOrigin: () => site.origin,
      fetch: async (url, init) => {
        if (!site.online) throw new TypeError('fetch failed')
        return sides.fetch(url, init)
      },
      power,
      startChild: children.startChild,
      diskProgram: '',
      lending: {
        now: () => lending.lent && { place: lending.place, lent: lending.lent },
        takesMore: () => lending.takesMore,
        async lend(pcPath, { write } = { write: false }) {
          lending.asked.push({ pcPath, write })
          const folders: readonly LentFolder[] = Object(lending.lent).folders ?? []
          const known = folders.find(({ path }) => path === pcPath)
          if (known) return known
          const folder = { id: `lent ${lending.asked.length}`, path: pcPath, name: basename(pcPath), write }
          lending.lend(...folders, folder)
          return folder
        },
        async unlend(lentId) {
          const folders: readonly LentFolder[] = Object(lending.lent).folders ?? []
          lending.lend(...folders.filter(({ id }) => id !== lentId))
        },
      },
      cloudGrowsTo: () => undefined,
      texts: () => ({
        newFromCloud: 'new from My Cloud',
        nameNotSupported: 'no such name',
        gitProtected: 'Files inside .git',
        changeDamaged: 'damaged',
        diskFull: 'full',
      }),
      onChange: (state) => seen.push(state),
      clock,
      log: (line) => said.push(line),
    })
  const put = (path: string, text = path) => {
    sides.put(join(home, path), text)
    utimesSync(join(home, path), LONG_AGO, LONG_AGO)
  }
  const copies = () => {
    const folder = join(cloud.dataDir, 'shared-folders/copies')
    return existsSync(folder)
      ? readdirSync(folder).map((id) => Object.keys(sides.filesIn(join(folder, id))).length)
      : []
  }
  return {
    ...sides,
    world,
    children: children.seen.children,
    clock,
    power,
    said,
    site,
    seen,
    lending,
    open,
    put,
    copies,
  }
}
