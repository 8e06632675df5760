import { chmod, lstat, mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isOurs } from '../../ground/temporary-folder.ts'
import { refusal } from './refusals.ts'

const NAME = 'company-backup-'
/** Of another run of the app, which may still go on. */
const OTHERS_MS = 86_400_000

/** Lends each transfer a folder that only this person can read, and takes it back with all that is in it. */
export function createPrivateFolders(root: string) {
  let isTidy = false

  /** What a killed app left, which nobody can open any more. */
  async function tidy() {
    for (const name of await readdir(root)) {
      const path = join(root, name)
      const isOld = async () => Date.now() - (await stat(path)).mtimeMs > OTHERS_MS
      if (name.startsWith(NAME) && (await isOld().catch(() => false)))
        await rm(path, { recursive: true, force: true }).catch(() => {})
    }
    isTidy = true
  }

  return async function lend<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
    await mkdir(root, { recursive: true, mode: 0o700 })
    const found = await lstat(root)
    const isOpen = process.platform !== 'win32' && (found.mode & 0o077) !== 0
    if (!isOurs(found) || isOpen) throw refusal('unsafeFolder')
    if (!isTidy) await tidy()
    const folder = await mkdtemp(join(root, NAME))
    try {
      await chmod(folder, 0o700)
      return await work(folder)
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {
        throw refusal('leftBehind')
      })
    }
  }
}
export type LendFolder = ReturnType<typeof createPrivateFolders>
