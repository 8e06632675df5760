import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import about from '../package.json' with { type: 'json' }
import { packApp } from '../server/releases/pack-app.ts'
import type { World } from '../server/world.ts'

const NEWER = '0.2.0'

/** Installs this project as a person has it, and publishes a newer release of it. Answers the file that starts the app. */
export async function newerRelease(world: World, runtime?: readonly string[]) {
  const releases = await world.releases()
  const pack = (version: string) =>
    packApp({
      folder: join(releases.dataDir, version),
      version,
      source: releases.source(),
      ...(runtime && { runtime }),
    })
  const [app, newer] = [join(world.home, 'Applications/Marlzelk.AppImage'), join(releases.dataDir, 'newer')]
  mkdirSync(join(app, '..'), { recursive: true })
  writeFileSync(app, pack(about.version), { mode: 0o755 })
  writeFileSync(newer, pack(NEWER))
  releases.publish({ version: NEWER, notes: 'Everything is a little better.', packageType: 'AppImage', path: newer })
  return { app, releases, newer: NEWER }
}
