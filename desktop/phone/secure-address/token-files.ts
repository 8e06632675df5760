import { randomUUID } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import { chmod, lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isAlive } from '../../ground/is-alive.ts'
import { isOurs } from '../../ground/temporary-folder.ts'

/** Whose process wrote it stands in its name. */
const TOKEN_FILE = /^connector-([1-9]\d*)-[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.token$/

/**
 * Writes the token for a connector that begins: in a file, since everybody may read what programs are started with. Whoever
 * asked for it removes it as soon as it was read.
 */
export async function writeToken(folder: string, token: string): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  if (!isOurs(await lstat(folder))) throw new Error('The managed companion runtime path is unsafe')
  await chmod(folder, 0o700)
  const file = join(folder, `connector-${process.pid}-${randomUUID()}.token`)
  try {
    await writeFile(file, token, { flag: 'wx', mode: 0o600, flush: true })
  } catch (error) {
    await rm(file, { force: true })
    throw error
  }
  return file
}

/** Removes the tokens that killed apps have left, and nothing that could be anybody else's. Answers how many. */
export async function removeLeftTokens(folder: string): Promise<number> {
  let removed = 0
  for (const name of namesIn(folder)) {
    const pid = Number(TOKEN_FILE.exec(name)?.[1])
    const file = join(folder, name)
    if (!pid || isAlive(pid) || !isPrivateFile(file)) continue
    await rm(file).then(
      () => removed++,
      () => {},
    )
  }
  return removed
}

function namesIn(folder: string): readonly string[] {
  try {
    return isOurs(lstatSync(folder)) ? readdirSync(folder) : []
  } catch {
    return []
  }
}

function isPrivateFile(file: string): boolean {
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (!found?.isFile() || found.uid !== (process.getuid?.() ?? found.uid)) return false
  return process.platform === 'win32' || (found.mode & 0o077) === 0
}
