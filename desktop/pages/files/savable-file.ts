import { randomUUID } from 'node:crypto'
import { constants, createWriteStream } from 'node:fs'
import fsp from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'
import { isNetworkPath, NO_LINK } from './local-path.ts'

/** Where the bots keep what they make, in the person's home folder. */
const BOT_HOME = '.marlzelk'

interface SavableFile {
  readonly name: string
  /** Puts a whole copy there, or leaves what is there as it was and fails. */
  copyTo(destination: string): Promise<void>
}

type Files = Pick<typeof fsp, 'realpath' | 'stat' | 'open'>

/**
 * Opens a file that a bot made, by a path that a model wrote. Nothing else on this computer gets through, whatever
 * links lie on the way: what is read is the very file that was judged.
 */
export async function withSavableFile<Result>(
  rawPath: unknown,
  { home, files = fsp }: { readonly home: string; readonly files?: Files },
  use: (file: SavableFile) => Promise<Result>,
): Promise<Result> {
  const path = await resolveInBotHome(pathOf(rawPath), home, files)
  // Numbers of files can be larger than a double holds.
  const judged = await files.stat(path, { bigint: true })
  if (!judged.isFile()) throw new Error('That path is not a file')
  await using file = await files.open(path, constants.O_RDONLY | NO_LINK)
  const opened = await file.stat({ bigint: true })
  // A folder on the way can have become a link since.
  const isStillThere = (await resolveInBotHome(path, home, files)) === path
  if (!isStillThere || opened.dev !== judged.dev || opened.ino !== judged.ino) {
    throw new Error('That file changed while it was being opened')
  }

  return await use({
    name: basename(path),
    async copyTo(destination) {
      const part = join(dirname(destination), `.${randomUUID()}.part`)
      try {
        const content = file.createReadStream({ start: 0, autoClose: false })
        await pipeline(content, createWriteStream(part, { flags: 'wx', flush: true }))
        await fsp.rename(part, destination)
      } catch (error) {
        await fsp.rm(part, { force: true })
        throw error
      }
    },
  })
}

async function resolveInBotHome(path: string, home: string, { realpath }: Files): Promise<string> {
  const outside = new Error('Only files created by your bots can be saved')
  const botHome = await realpath(join(home, BOT_HOME)).catch(() => {
    throw outside
  })
  const real = await realpath(path).catch(() => {
    throw new Error('That file no longer exists')
  })
  if (!real.startsWith(botHome + sep)) throw outside
  return real
}

function pathOf(rawPath: unknown): string {
  if (typeof rawPath !== 'string' || !rawPath.trim()) throw new Error('A file path is required')
  const path = /^file:\/\//i.test(rawPath) ? pathOfAddress(rawPath) : rawPath
  if (!path || isNetworkPath(path) || !isAbsolute(path)) throw new Error('That file path is invalid')
  return path
}

function pathOfAddress(address: string): string | undefined {
  try {
    return fileURLToPath(address)
  } catch {
    return undefined
  }
}
