import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import about from '../package.json' with { type: 'json' }
import { openMadeUpDebian } from '../server/releases/made-up-debian.ts'
import { copyApp, packAppImage, packDeb } from '../server/releases/pack-app.ts'
import type { World } from '../server/world.ts'

const NEWER = '0.2.0'

/**
 * Installs this project as a person has it, and publishes a newer release. Answers what starts the app, and the environment
 * that it needs.
 */
export async function newerRelease(
  world: World,
  {
    packageType = 'AppImage',
    runtime = [process.execPath, '--disable-sigusr1'],
  }: { packageType?: string | undefined; runtime?: readonly string[] } = {},
) {
  const releases = await world.releases()
  const [own, newer] = [about.version, NEWER].map((version) => join(releases.dataDir, version)) as [string, string]
  const system = packageType === 'deb' ? openMadeUpDebian(join(releases.dataDir, 'debian'), own) : undefined
  const source = { ...releases.source(), ...(system && { pkexec: system.pkexec }) }
  copyApp(own, { version: about.version, packageType, source })
  copyApp(newer, { version: NEWER, packageType, source })

  const path = `${newer}.${packageType}`
  writeFileSync(path, system ? packDeb(newer) : packAppImage(newer, runtime))
  releases.publish({ version: NEWER, notes: 'Everything is a little better.', packageType, path })
  if (system) {
    const app = (file: string) => join(system.installed, file)
    const command = [app('scripts/own-options'), ...runtime, app('desktop/boot.js')]
    return { releases, newer: NEWER, command, env: system.env, folder: join(releases.dataDir, 'debian') }
  }
  const folder = join(world.home, 'Applications')
  const app = join(folder, 'Marlzelk.AppImage')
  mkdirSync(folder, { recursive: true })
  writeFileSync(app, packAppImage(own, runtime), { mode: 0o755 })
  return { releases, newer: NEWER, command: [app], env: {}, folder }
}
