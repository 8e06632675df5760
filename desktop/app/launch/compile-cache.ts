import { lstatSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

const STALE_AFTER_MS = 24 * 60 * 60 * 1000
const VERSION_FOLDER = /^v\d+\.\d+\.\d+-/

/** Writes what this launch compiled, and drops the folders of runtimes that nobody has used for a day. */
export function settleCompileCache({
  module,
  root,
  now = Date.now,
}: {
  module: { flushCompileCache(): void; getCompileCacheDir(): string | undefined }
  root: string
  now?: () => number
}) {
  try {
    module.flushCompileCache()
    const current = module.getCompileCacheDir()
    if (!current || dirname(resolve(current)) !== resolve(root)) return
    const today = now()
    utimesSync(current, today / 1000, today / 1000)
    for (const name of readdirSync(root)) {
      const folder = join(root, name)
      if (folder === resolve(current) || !VERSION_FOLDER.test(name)) continue
      const status = lstatSync(folder)
      if (status.isDirectory() && today - status.mtimeMs > STALE_AFTER_MS) rmSync(folder, { recursive: true })
    }
  } catch {
    // Without a cache the next launch is slower, and that is all.
  }
}
