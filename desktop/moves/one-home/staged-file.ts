import { randomBytes } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { chmod, lstat, mkdir, readdir, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { isOurs } from '../../ground/temporary-folder.ts'
import { upTo } from '../../ground/up-to.ts'

const ENDING = '.kivbackup'
/** Of what is free: nothing works on a full disk. */
const MOST = 0.9

/** Keeps a backup on its way home in the first of these folders that has room for it. Answers where. */
export async function stageFile(folders: readonly string[], { body, headers }: Response): Promise<string> {
  if (!body) throw new Error('there is nothing to keep')
  const { folder, room } = await firstWithRoom(folders, Number(headers.get('content-length')) || 0)
  const path = join(folder, `${randomBytes(8).toString('hex')}${ENDING}`)
  try {
    const whole = Readable.fromWeb(body as ReadableStream)
    const content = upTo(room, whole, { otherwise: 'there is no room for all of it' })
    await pipeline(content, createWriteStream(path, { flags: 'wx', mode: 0o600 }))
    return path
  } catch (error) {
    await rm(path, { force: true })
    throw error
  }
}

/** A killed app leaves its backup behind, which nobody can open any more. */
export async function removeStaged(folders: readonly string[]) {
  for (const folder of folders) {
    const names = (await isOurFolder(folder)) ? await readdir(folder).catch(() => []) : []
    for (const name of names) if (name.endsWith(ENDING)) await rm(join(folder, name), { force: true }).catch(() => {})
  }
}

async function firstWithRoom(folders: readonly string[], size: number) {
  for (const folder of folders) {
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      if (!(await isOurFolder(folder))) continue
      await chmod(folder, 0o700)
      const { bavail, bsize } = await statfs(folder)
      const room = bavail * bsize * MOST
      if (room > size) return { folder, room }
    } catch {
      // The next one may do.
    }
  }
  throw new Error('there is no room for it')
}

const isOurFolder = (folder: string) => lstat(folder).then(isOurs, () => false)
