import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '../../pages.ts'
import { createSurfaces } from '../display/surfaces.ts'
import { startScreen } from '../display/test-screen.ts'
import { createEngine } from '../engine/start-engine.ts'
import { createBlankPages } from '../pages/blank-pages.ts'
import { requests } from '../pages/features/requests.ts'
import { createPages } from '../pages/pages.ts'
import { createProfiles } from './profiles.ts'

/** Sessions with real pages on a screen of their own. */
export async function startProfiles({
  switches = {},
  pickSavePath = async () => undefined,
}: {
  switches?: Record<string, string>
  pickSavePath?: (proposed: string, page: Page | undefined) => Promise<string | undefined>
} = {}) {
  const screen = await startScreen()
  const folder = await mkdtemp(join(tmpdir(), 'profiles-'))
  const log = (line: string) => void (process.env.SHOW_LOG && console.error(line))
  const engine = createEngine({ folder: join(folder, 'engine'), switches: new Map(Object.entries(switches)), log })
  const surfaces = await createSurfaces({ display: screen.display, engine })
  const profiles = createProfiles({
    engine,
    folder: join(folder, 'engine'),
    log,
  })

  const blanks = createBlankPages({ engine, flags: profiles.flags, log })
  const pages = createPages({
    engine,
    surfaces,
    blanks,
    features: [profiles.feature, requests({ engine, proxy: profiles })],
    log,
  })

  profiles.complete({ openPage: pages.open, pickSavePath })

  return {
    folder,
    engine,
    profiles,
    pages,
    async stop() {
      await engine.stop()
      profiles.close()
      await screen.stop()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
