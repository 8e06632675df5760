import { createHash } from 'node:crypto'
import { open, rm } from 'node:fs/promises'
import type { ReleaseFile } from './release-feed.ts'
import { updateFailure } from './update-failure.ts'

/**
 * Writes a file of a release and has the disk keep it. What isn't exactly what the makers signed, or is longer, doesn't stay.
 */
export async function copyChecked(
  pieces: AsyncIterable<Uint8Array>,
  path: string,
  { size, sha512 }: ReleaseFile,
  { mode = 0o600, progress = () => {} }: { mode?: number; progress?: (share: number) => void } = {},
) {
  const hash = createHash('sha512')
  let written = 0
  await rm(path, { force: true })
  // A file that somebody else put there meanwhile would stay theirs.
  const file = await open(path, 'wx', mode)
  try {
    for await (const piece of pieces) {
      written += piece.length
      if (written > size) break
      hash.update(piece)
      await file.writeFile(piece)
      progress(written / size)
    }
    if (written !== size || hash.digest('hex') !== sha512)
      throw updateFailure('damaged', 'the file is not the one that was released')
    // A session can keep new files from others, whatever their mode.
    await file.chmod(mode)
    await file.sync()
  } catch (error) {
    await rm(path, { force: true })
    throw error
  } finally {
    await file.close()
  }
}
