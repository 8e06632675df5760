import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Profile } from '../../profiles.ts'
import { copyChecked } from './copy-checked.ts'
import { receive } from './receive.ts'
import type { ReleaseFile } from './release-feed.ts'

/** The folder of downloaded releases. It has one at a time, under a name of the app's own. */
export function createDownloads({ folder, fetch }: { folder: string; fetch: Profile['fetch'] }) {
  const clear = () => rm(folder, { recursive: true, force: true })
  return {
    clear,
    /** Answers its path. One that was downloaded before isn't again. */
    async bring(name: string, file: ReleaseFile, progress: (share: number) => void): Promise<string> {
      const path = join(folder, name)
      if ((await digestOf(path)) === file.sha512) return path
      await clear()
      await mkdir(folder, { recursive: true, mode: 0o700 })
      const draft = `${path}.part`
      await copyChecked(receive(file.address, fetch), draft, file, { progress })
      await rename(draft, path)
      return path
    },
  }
}

async function digestOf(path: string): Promise<string | undefined> {
  const hash = createHash('sha512')
  return pipeline(createReadStream(path), hash).then(
    () => hash.digest('hex'),
    () => undefined,
  )
}
