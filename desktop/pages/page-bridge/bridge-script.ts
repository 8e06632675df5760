import * as clientState from './client-state.ts'
import * as conversions from './conversions.ts'
import * as earlyEvents from './early-events.ts'
import * as forms from './forms.ts'
import * as openBridge from './open-bridge.ts'
import * as cloud from './operations/cloud.ts'
import * as files from './operations/files.ts'
import * as lending from './operations/lending.ts'
import * as organization from './operations/organization.ts'
import * as places from './operations/places.ts'
import * as services from './operations/services.ts'
import * as window from './operations/window.ts'
import * as pageFacts from './page-facts.ts'
import * as pageKeys from './page-keys.ts'
import * as pageSwitches from './page-switches.ts'
import * as railRoom from './rail-room.ts'
import * as sharedLists from './shared-lists.ts'

const pageSide = [
  clientState,
  conversions,
  earlyEvents,
  forms,
  openBridge,
  cloud,
  files,
  lending,
  organization,
  places,
  services,
  window,
  pageFacts,
  pageKeys,
  pageSwitches,
  railRoom,
  sharedLists,
]

/**
 * The script that gives each page of the app's windows its operations. It consists of what these modules export, each
 * thing under its own name: so their functions can use only what is exported, and no two exports share a name.
 */
export function bridgeScript(platform: NodeJS.Platform = process.platform): string {
  const parts = pageSide.flatMap((module) => Object.entries<unknown>(module))
  const lines = parts.map(
    ([name, part]) => `const ${name} = ${typeof part === 'function' ? part : JSON.stringify(part)}`,
  )
  return [...lines, `openBridge(shell, ${JSON.stringify(platform)})`].join('\n')
}
