import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { createEmitter } from '../../emitter.ts'
import type { Life } from '../../life.ts'
import { isNewerVersion } from '../../newer-version.ts'
import type { Profile } from '../../profiles.ts'
import type { UpdateClient, UpdateEvents, UpdateNeeds } from '../../updates.ts'
import { openAppImage } from './app-image.ts'
import { createDownloads } from './downloads.ts'
import { packageTypeOf } from './package-type.ts'
import { type ReleaseFile, readFeed, sourceForm } from './release-feed.ts'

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
  const isAppImage = packageType === 'AppImage'
  if (!source || !packageType || (isAppImage && !env.APPIMAGE)) throw new Error('updater unavailable')

  const appImage = isAppImage ? await openAppImage({ path: env.APPIMAGE ?? '', life, log }) : undefined
  const events = createEmitter<UpdateEvents>()
  const caches = env.XDG_CACHE_HOME || join(life.folder('home'), '.cache')
  const downloads = createDownloads({ folder: join(caches, 'marlzelk-updater/pending'), fetch })
  let found: { readonly version: string; readonly file: ReleaseFile } | undefined
  let downloaded: ReturnType<UpdateClient['downloaded']>

  return {
    packageType,
    portable: new URL('Marlzelk.AppImage', source.feed).href,
    pkexec: source.pkexec,
    on: events.on,
    installOnQuit: (on) => appImage?.installOnQuit(on),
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
      await appImage?.checkFolder()
      appImage?.follow(undefined)
      downloaded = undefined
      let told = 0
      const path = await downloads.bring(`Marlzelk-${version}.${packageType}`, file, (share) => {
        const percent = Math.floor(share * 100)
        if (percent === told) return
        told = percent
        events.emit('download-progress', { percent })
      })
      appImage?.follow({ path, file })
      downloaded = { path, sha512: file.sha512 }
      log(`version ${version} is downloaded`)
      events.emit('update-downloaded', { version })
    },
    downloaded: () => downloaded,
    quitAndInstall() {
      if (!appImage) throw new Error(`packages of the kind ${packageType} are installed by the system`)
      appImage.layBeside().then(restart, (error) => events.emit('error', error))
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
