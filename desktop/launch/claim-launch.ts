import type { Life } from '../../platform/life.ts'
import { takeOrganizationDeepLink } from '../links/organization-link.ts'
import { setGraphicsSwitches } from '../main-window/graphics-switches.ts'

const HIDDEN_ARG = '--kiv-hidden'

/** What a launch knows of itself before anything of the app is made. */
export interface LaunchClaim {
  readonly hasOrganizationLink: boolean
  /** Started by the system, to stay out of sight. */
  readonly hidden: boolean
  readonly softwareRendering: boolean
}

export const isHiddenStart = (commandLine: readonly string[]) => commandLine.includes(HIDDEN_ARG)

/** Takes this launch's place as the one running app. Where another has it, that one gets the arguments and this one ends. */
export function claimLaunch(life: Life): LaunchClaim | undefined {
  const hasOrganizationLink = takeOrganizationDeepLink(life.args)
  const softwareRendering = setGraphicsSwitches({ life })
  if (!life.lock()) {
    console.log('[desktop] Marlzelk is already running — focusing that window')
    life.exit(0)
    return undefined
  }
  return { hasOrganizationLink, hidden: isHiddenStart(life.args), softwareRendering }
}
