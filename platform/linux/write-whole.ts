import { mkdir, open, rename } from 'node:fs/promises'
import { dirname } from 'node:path'

/**
 * Replaces a file as a whole, for its owner alone. It is on disk for good when this returns, its name included where the
 * disk can sync a folder.
 */
export async function writeWhole(file: string, text: string) {
  const folder = dirname(file)
  const draft = `${file}.new`
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const handle = await open(draft, 'w', 0o600)
  try {
    await handle.writeFile(text)
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(draft, file)
  const listing = await open(folder, 'r')
  await listing.sync().catch(() => {})
  await listing.close()
}
