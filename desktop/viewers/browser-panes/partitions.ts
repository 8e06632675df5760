import type { Page } from '../../../platform/pages.ts'
import type { PermissionRequest, Profile, Profiles } from '../../../platform/profiles.ts'
import type { Clock } from '../../ground/clock.ts'
import type { Tab } from './browsers.ts'
import { createDownloads } from './downloads.ts'
import type { ServerLine } from './server-line.ts'
import { GESTURE_MS } from './tabs.ts'

/** Also what this computer serves is asked for by way of the browser's own gate. */
const ALL = '<-loopback>'
/** Nobody is there: a session that something else than a browser begins reaches nobody past the gate to come. */
const NOWHERE = 'socks5://127.0.0.1:1'

/** The sessions of the bots' browsers, with the same rules in each. */
export function createPartitions({
  profiles,
  tabOf,
  line,
  clock,
}: {
  profiles: Profiles
  tabOf: (page: Page | undefined) => Tab | undefined
  line: ServerLine
  clock: Clock
}) {
  const ready = new Map<string, Profile>()
  const download = createDownloads({ tabOf, line })

  /** A bot could keep the person's mouse, or replace what they copied: only they themselves let a page do that. */
  function may({ name, page }: PermissionRequest): boolean {
    if (name === 'fullscreen') return true
    if (name !== 'pointerLock' && name !== 'clipboard-sanitized-write') return false
    const tab = tabOf(page)
    return tab !== undefined && clock.now() - tab.personAt < GESTURE_MS
  }

  return {
    async get(partition: string, gate?: number): Promise<Profile> {
      let profile = ready.get(partition)
      if (!profile) {
        profile = profiles.get(partition)
        ready.set(partition, profile)
        profile.setPermissions({ ask: may, check: may })
        profile.onDownload((started) => void download(started))
        await profile.setProxy(NOWHERE, ALL)
      }
      if (gate !== undefined) await profile.setProxy(`socks5://127.0.0.1:${gate}`, ALL)
      return profile
    },
  }
}
