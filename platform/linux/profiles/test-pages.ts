import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '../../pages.ts'
import { createBus } from '../bus/bus.ts'
import { createSecrets } from '../bus/secrets.ts'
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
  folder = mkdtempSync(join(tmpdir(), 'profiles-')),
  program,
  pickSavePath = async () => undefined,
  unlocked,
  proxiesFor = async () => [],
}: {
  switches?: Record<string, string>
  /** Of an earlier run. */
  folder?: string
  /** The browser's, in place of this computer's. */
  program?: string
  pickSavePath?: (proposed: string, page: Page | undefined) => Promise<string | undefined>
  /** Until then, the person's keyring is locked, and pages wait only for a moment. */
  unlocked?: Promise<unknown>
  /** What the desktop says when it is asked for a proxy. */
  proxiesFor?: (url: string) => Promise<string[]>
} = {}) {
  const screen = await startScreen()
  const log = (line: string) => void (process.env.SHOW_LOG && console.error(line))
  const engine = createEngine({
    folder: join(folder, 'engine'),
    ...(program && { program }),
    switches: new Map(Object.entries(switches)),
    log,
  })
  const surfaces = await createSurfaces({ display: screen.display, engine })
  const profiles = createProfiles({
    engine,
    folder: join(folder, 'engine'),
    locale: 'C',
    ...(unlocked && { unlocking: 500 }),
    log,
  })

  const blanks = createBlankPages({ engine, flags: profiles.flags, log })
  const pages = createPages({
    engine,
    surfaces,
    blanks,
    partitionFor: profiles.partitionFor,
    features: [profiles.feature, requests({ engine, proxy: profiles, ...profiles })],
    log,
  })

  const bus = createBus({ address: undefined, log })
  const secrets = createSecrets({ bus, folder, app: 'app', env: {}, log })
  const decrypt = async (bytes: Uint8Array) => {
    await unlocked
    return secrets.decrypt(bytes)
  }
  profiles.complete({ openPage: pages.open, pickSavePath, secrets: { ...secrets, decrypt }, proxiesFor })

  return {
    folder,
    engine,
    profiles,
    pages,
    /** What lies on the disk of a partition's cookies, opened. */
    async keptCookies(partition: string | undefined): Promise<string> {
      const name = partition ? readdirSync(join(folder, 'engine')).find((one) => one.startsWith('kept-')) : 'Default'
      const file = join(folder, 'engine', name ?? '', 'Kept Cookies')
      return existsSync(file)
        ? secrets.decrypt(Buffer.from(JSON.parse(readFileSync(file, 'utf8')).sealed, 'base64'))
        : ''
    },
    async stop({ keep = false } = {}) {
      await profiles.settled()
      await engine.stop()
      await profiles.close()
      await screen.stop()
      if (!keep) await rm(folder, { recursive: true, force: true })
    },
  }
}
