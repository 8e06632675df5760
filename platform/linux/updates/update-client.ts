import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { createEmitter } from '../../emitter.ts'
import type { Life } from '../../life.ts'
import { isNewerVersion } from '../../newer-version.ts'
import type { Profile } from '../../profiles.ts'
import type { UpdateClient, UpdateEvents, UpdateNeeds } from '../../updates.ts'
import { createAppImage } from './app-image.ts'
import { createDownloads } from './downloads.ts'
import { packageTypeOf } from './package-type.ts'
import { type ReleaseFile, readFeed, sourceForm } from './release-feed.ts'

interface Found {
  readonly version: string
  readonly file: ReleaseFile
}

/** A release that was downloaded. Once it lies beside the app's file, it takes that one's place at the app's end. */
interface Staged extends Found {
  readonly path: string
  laying?: Promise<void>
  isBeside?: boolean
}

/**
 * Brings the releases that the app's makers signed, for the kind of package that it came as. Fails where it came as none, as
 * in a folder of its sources.
 */
export async function openUpdateClient({
  life,
  fetch,
  env = process.env,
  restart,
  log,
}: UpdateNeeds & {
  readonly life: Life
  readonly fetch: Profile['fetch']
  readonly env?: NodeJS.ProcessEnv
}): Promise<UpdateClient> {
  const resources = life.folder('resources')
  const packageType = packageTypeOf({ resources, env })
  const source = readSource(join(resources, 'release-source.json'))
  const appImage = packageType === 'AppImage' && env.APPIMAGE ? createAppImage(env.APPIMAGE) : undefined
  if (!source || !packageType || !appImage) throw new Error('updater unavailable')
  await appImage.clear()

  const events = createEmitter<UpdateEvents>()
  const caches = env.XDG_CACHE_HOME || join(life.folder('home'), '.cache')
  const downloads = createDownloads({ folder: join(caches, 'marlzelk-updater/pending'), fetch })
  let found: Found | undefined
  let staged: Staged | undefined
  let installsOnQuit = false

  /** All that can fail of an install, while the app still runs. */
  const layBeside = async (release: Staged) => {
    try {
      await appImage.layBeside(release.path, release.file)
      release.isBeside = true
    } catch (error) {
      staged = undefined
      throw error
    }
  }
  life.on('quit', ({ hold }) => {
    if (!staged || staged.isBeside || !(installsOnQuit || staged.laying)) return
    hold()
    staged.laying ??= layBeside(staged)
    staged.laying.catch((error) => log(`the release wasn't installed: ${error.message}`)).finally(life.quit)
  })
  life.on('last-stage', () => {
    if (!staged?.isBeside) return
    try {
      appImage.replace()
    } catch (error) {
      log(`the app's file stays as it was: ${(error as Error).message}`)
    }
  })

  return {
    packageType,
    on: events.on,
    installOnQuit(on) {
      installsOnQuit = on
    },
    async checkForUpdates() {
      events.emit('checking-for-update', undefined)
      const { version, notes, files } = await readFeed(source, fetch)
      const file = files.find((one) => one.packageType === packageType && one.processor === process.arch)
      if (!file || !isNewerVersion(version, life.facts.version)) {
        // It was installed since.
        if (!found) await downloads.clear()
        events.emit('update-not-available', undefined)
        return
      }
      found = { version, file }
      log(`version ${version} is out`)
      events.emit('update-available', { version, releaseNotes: notes })
    },
    async downloadUpdate() {
      if (!found) throw new Error('no release was found')
      const { version, file } = found
      await appImage.checkFolder()
      staged = undefined
      let told = 0
      const path = await downloads.bring(`Marlzelk-${version}.${packageType}`, file, (share) => {
        const percent = Math.floor(share * 100)
        if (percent === told) return
        told = percent
        events.emit('download-progress', { percent })
      })
      staged = { version, file, path }
      log(`version ${version} is downloaded`)
      events.emit('update-downloaded', { version })
      return [path]
    },
    downloadedSha512: () => staged?.file.sha512,
    quitAndInstall() {
      if (!staged) throw new Error('no release was downloaded')
      staged.laying ??= layBeside(staged)
      staged.laying.then(restart, (error) => events.emit('error', error))
    },
  }
}

function readSource(path: string) {
  try {
    return v.parse(sourceForm, JSON.parse(readFileSync(path, 'utf8')))
  } catch {
    return undefined
  }
}
