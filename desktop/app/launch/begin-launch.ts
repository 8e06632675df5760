import type { Shell } from '../../../platform/shell.ts'
import type { Log } from '../../ground/log.ts'
import { CLOUD_LINK, ORGANIZATION_LINK, takeLink } from '../links/fixed-links.ts'
import { takeTeamLink } from '../links/team-link.ts'
import { setGraphicsSwitches } from '../main-window/graphics-switches.ts'
import { isHiddenStart } from '../native/hidden-start.ts'
import { ranLast } from './last-run-version.ts'
import { createLaunchLog } from './launch-log.ts'

/** What a launch knows of itself before the app is made. */
export interface Launching {
  readonly hasOrganizationLink: boolean
  readonly hasCloudLink: boolean
  /** The team whose link started the app. */
  readonly teamLink?: string | undefined
  /** Started by the system, to stay out of sight. */
  readonly hidden: boolean
  readonly softwareRendering: boolean
  /** The version of the app that ran before this launch; none at the first one. */
  readonly lastVersion?: string | undefined
  readonly log: Log
  readonly logPath: string
}

/**
 * What must come before the engine: its switches, the place as the one running app, and an end to what an earlier
 * version cached. Where another has the place, that one gets the arguments and this launch ends.
 */
export async function beginLaunch({
  life,
  profiles,
}: Pick<Shell, 'life' | 'profiles'>): Promise<Launching | undefined> {
  const hasOrganizationLink = takeLink(life.args, ORGANIZATION_LINK)
  const hasCloudLink = takeLink(life.args, CLOUD_LINK)
  const teamLink = takeTeamLink(life.args)
  const softwareRendering = setGraphicsSwitches({ life })
  const hidden = isHiddenStart(life.args)
  if (!(await life.lock({ hidden }))) {
    console.log('[desktop] Marlzelk is already running — focusing that window')
    life.exit(0)
    return undefined
  }

  const { log, path: logPath } = createLaunchLog({ folder: life.folder('logs') })
  const userData = life.folder('data')
  const { version } = life.facts
  let lastVersion: string | undefined = version
  if (!ranLast({ userData, version })) {
    const { evictStartupCacheOnce, readLastRunVersion } = await import('./startup-cache.ts')
    lastVersion = readLastRunVersion(userData)
    await evictStartupCacheOnce({
      userData,
      currentVersion: version,
      clearCache: () => profiles.get().clearCache(),
      log,
    })
  }
  return {
    hasOrganizationLink,
    hasCloudLink,
    teamLink,
    hidden,
    softwareRendering,
    lastVersion,
    log,
    logPath,
  }
}
