import { createReadStream, realpathSync, renameSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Life } from '../../life.ts'
import { copyChecked } from './copy-checked.ts'
import type { ReleaseFile } from './release-feed.ts'
import { updateFailure } from './update-failure.ts'

interface Downloaded {
  readonly path: string
  readonly file: ReleaseFile
}

/**
 * An app that is one file, wherever the person has put it. The next release takes its place as the app ends. All that can fail
 * comes before: it then lies beside the file already, and only a name changes.
 */
export async function openAppImage({
  path,
  life,
  log,
}: {
  path: string
  life: Pick<Life, 'on' | 'quit'>
  log: (line: string) => void
}) {
  const own = realpathSync(path)
  const next = join(dirname(own), `.${basename(own)}.next`)
  const clear = () => rm(next, { force: true })
  let installsOnQuit = false
  let release: Downloaded | undefined
  let laying: Promise<void> | undefined
  let isBeside = false

  // An app that was killed before its end can have left one.
  await clear()

  /** Fails once the person has moved the file away, or removed it. */
  async function ownMode(): Promise<number> {
    const { mode } = await stat(own).catch((error) => {
      throw updateFailure('moved', 'the app’s file isn’t where it was started', error)
    })
    return mode & 0o777
  }

  async function lay({ path, file }: Downloaded) {
    try {
      await copyChecked(read(path), next, file, { mode: await ownMode() })
      isBeside = true
    } catch (error) {
      release = undefined
      throw error
    }
  }
  function layBeside(): Promise<void> {
    if (!release) throw new Error('no release was downloaded')
    laying ??= lay(release)
    return laying
  }
  life.on('quit', ({ hold }) => {
    if (!release || isBeside || !(installsOnQuit || laying)) return
    hold()
    layBeside()
      .catch((error) => log(`the release wasn't installed: ${error.message}`))
      .finally(life.quit)
  })
  life.on('last-stage', () => {
    if (!isBeside) return
    try {
      renameSync(next, own)
    } catch (error) {
      log(`the app's file stays as it was: ${(error as Error).message}`)
    }
  })

  return {
    /** Fails where nothing can be put in the file's place. */
    async checkFolder() {
      await ownMode()
      await (await open(next, 'w', 0o600)).close()
      await clear()
    },
    installOnQuit(on: boolean) {
      installsOnQuit = on
    },
    /** This one is the next, or none is any more. */
    follow(downloaded: Downloaded | undefined) {
      release = downloaded
      laying = undefined
      isBeside = false
    },
    /** Settles once the release needs no more than the app's end. Fails at once where there is none. */
    layBeside,
  }
}

/** Opened once somebody reads: before, nobody would hear that it can't be. */
async function* read(path: string) {
  try {
    yield* createReadStream(path)
  } catch (error) {
    throw updateFailure('damaged', 'the downloaded release can’t be read', error)
  }
}
