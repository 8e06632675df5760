import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import type { FileState } from '../../platform/desk.ts'
import { openWorld } from '../../server/world.ts'
import { openWorldWindow } from '../../test/support/world-window.ts'

/** A computer with folders, a window that is signed in at My Cloud, and My Cloud itself, without any network. */
export async function foldersAndCloud(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'folders-'))
  const world = await openWorld({ home, sockets: false })
  const window = openWorldWindow(world)
  const cloud = await world.cloud({ name: 'My Cloud' })
  await window.signIn(cloud)
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const trashed: string[] = []
  const put = (path: string, text = path) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  return {
    home,
    world,
    cloud,
    fetch: window.fetch,
    put,
    /** All files in a folder, with their texts. */
    filesIn(folder: string): Record<string, string> {
      const paths = readdirSync(folder, { recursive: true }).map(String).sort()
      const files = paths.filter((path) => statSync(join(folder, path)).isFile())
      return Object.fromEntries(files.map((path) => [path, readFileSync(join(folder, path), 'utf8')]))
    },
    /** Where bots of My Cloud find the copy of a shared folder. */
    copyOf: (id: string) => join(cloud.dataDir, 'shared-folders/copies', id),
    /** Where a bot of My Cloud works on one conversation. */
    workOf: (bot: string, thread: string) => join(cloud.dataDir, 'task-workspaces', bot, thread),
    trashed,
    async trashItem(path: string, { size, mtimeMs }: FileState) {
      const now = statSync(path)
      if (now.size !== size || now.mtimeMs !== mtimeMs) throw new Error('it is another file now')
      trashed.push(readFileSync(path, 'utf8'))
      mkdirSync(join(home, 'trash'), { recursive: true })
      await rename(path, join(home, 'trash', String(trashed.length)))
    },
  }
}
