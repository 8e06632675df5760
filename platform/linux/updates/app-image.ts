import { createReadStream, realpathSync, renameSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { copyChecked } from './copy-checked.ts'
import type { ReleaseFile } from './release-feed.ts'
import { updateFailure } from './update-failure.ts'

/** An app that is one file, wherever the person has put it. The next release takes its place there. */
export function createAppImage(path: string) {
  const own = realpathSync(path)
  const next = join(dirname(own), `.${basename(own)}.next`)
  const clear = () => rm(next, { force: true })
  return {
    /** Removes what an app left there that was killed before its end. */
    clear,
    /** Fails where nothing can be put in the file's place. */
    async checkFolder() {
      await (await open(next, 'w', 0o600)).close()
      await clear()
    },
    /** Lays a release beside the file: from there on, only a name has to change. */
    async layBeside(release: string, file: ReleaseFile) {
      const { mode } = await stat(own)
      await copyChecked(read(release), next, file, { mode: mode & 0o777 })
    },
    /** Puts what was laid beside it in its place. */
    replace: () => renameSync(next, own),
  }
}

/** Opened once somebody reads: before, nobody would hear that it can't be. */
async function* read(release: string) {
  try {
    yield* createReadStream(release)
  } catch (error) {
    throw updateFailure('damaged', 'the downloaded release can’t be read', error)
  }
}
