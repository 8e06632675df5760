import { constants, type Dirent } from 'node:fs'
import { open, readdir, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../ground/json-file.ts'
import { allDone } from '../../ground/steps.ts'
import { CATALOG_MAX_BYTES, type Catalog, PACKAGE_MAX_BYTES, type Release, sha256 } from './forms.ts'

const DAY_MS = 86_400_000
/** How long a package stays that no catalog names any more, and a draft that a killed app left. */
const KEPT_MS = { package: 7 * DAY_MS, draft: DAY_MS }
/** The names of files that are this library's. All others in the folder are the server's. */
const OWN = /^([0-9a-f]{64})\.json(\.\d+\.tmp)?$/

/** The organization's packages on this disk, where the server finds them by their digests. */
export function createLibraryFiles(folder: string) {
  const catalog = join(folder, 'catalog.json')
  const packages = join(folder, 'blobs')
  const pathOf = ({ sha256 }: Pick<Release, 'sha256'>) => join(packages, `${sha256}.json`)

  async function own() {
    const entries = await readdir(packages, { withFileTypes: true }).catch((): Dirent[] => [])
    return entries.flatMap((entry) => {
      const [name, digest = '', draft] = OWN.exec(entry.name) ?? []
      return name && entry.isFile()
        ? ({ path: join(packages, name), digest, kind: draft ? 'draft' : 'package' } as const)
        : []
    })
  }

  return {
    readCatalog: () => readOwn(catalog, CATALOG_MAX_BYTES),
    writeCatalog: (bytes: Uint8Array) => replaceFile(catalog, bytes),
    write: (release: Release, bytes: Uint8Array) => replaceFile(pathOf(release), bytes),

    /** Whether a package is there, by its size, or by every byte of it. What isn't it goes. */
    async has(release: Release, { byEveryByte }: { byEveryByte: boolean }): Promise<boolean> {
      const path = pathOf(release)
      const bytes = byEveryByte ? await readOwn(path, PACKAGE_MAX_BYTES) : undefined
      const size = byEveryByte ? bytes?.length : await sizeOf(path)
      if (size === release.sizeBytes && (!bytes || sha256(bytes) === release.sha256)) return true
      await rm(path, { recursive: true, force: true }).catch(() => {})
      return false
    },

    /** Removes what no catalog has named for days. A package's time says when one last did. */
    async prune({ packages }: Catalog, now: number): Promise<void> {
      const named = new Set(packages.map(({ release }) => release?.sha256))
      for (const { path, digest, kind } of await own()) {
        try {
          if (kind === 'package' && named.has(digest)) await utimes(path, now / 1000, now / 1000)
          else if (now - (await stat(path)).mtimeMs >= KEPT_MS[kind]) await rm(path)
        } catch {
          // The next time does it.
        }
      }
    },

    /** Fails when any of it couldn't be removed. */
    async clear(): Promise<void> {
      const all = [catalog, ...(await own()).map(({ path }) => path)]
      await allDone(all.map((path) => rm(path, { force: true })))
    },
  }
}
export type LibraryFiles = ReturnType<typeof createLibraryFiles>

/** A file as it was written here: no link to another one, and no longer than any of them. Nothing for all else. */
async function readOwn(path: string, maxBytes: number): Promise<Buffer | undefined> {
  try {
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
    const found = await file.stat()
    return found.isFile() && found.size <= maxBytes ? await file.readFile() : undefined
  } catch {
    return undefined
  }
}

async function sizeOf(path: string): Promise<number | undefined> {
  try {
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
    const found = await file.stat()
    return found.isFile() ? found.size : undefined
  } catch {
    return undefined
  }
}
