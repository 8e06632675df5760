import { randomBytes } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { chmod, mkdir, readdir, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

const ENDING = '.kivbackup'

/** Keeps a backup on its way home in the first of these folders that has room for it. Answers where. */
export async function stageFile(folders: readonly string[], { body, headers }: Response): Promise<string> {
  if (!body) throw new Error('there is nothing to keep')
  const size = Number(headers.get('content-length')) || 0
  const folder = (await firstWithRoom(folders, size)) ?? folders.at(-1) ?? ''
  const path = join(folder, `${randomBytes(8).toString('hex')}${ENDING}`)
  try {
    await pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(path, { flags: 'wx', mode: 0o600 }))
    return path
  } catch (error) {
    await rm(path, { force: true })
    throw error
  }
}

/** A killed app leaves its backup behind, which nobody can open any more. */
export async function removeStaged(folders: readonly string[]) {
  for (const folder of folders) {
    const names = await readdir(folder).catch(() => [])
    for (const name of names) if (name.endsWith(ENDING)) await rm(join(folder, name), { force: true }).catch(() => {})
  }
}

async function firstWithRoom(folders: readonly string[], size: number) {
  for (const folder of folders) {
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // Fails for a folder that somebody else has put there.
      await chmod(folder, 0o700)
      const { bavail, bsize } = await statfs(folder)
      if (bavail * bsize > size) return folder
    } catch {
      // The next one may do.
    }
  }
  return undefined
}
