import type { BridgeWorld } from '../../../platform/hub.ts'
import type { BridgeTools } from './bridge-tools.ts'
import { answerClientState } from './client-state.ts'
import { hearEarlyEvents } from './early-events.ts'
import { createForms } from './forms.ts'
import { cloudOperations } from './operations/cloud.ts'
import { fileOperations } from './operations/files.ts'
import { lendingOperations } from './operations/lending.ts'
import { organizationOperations } from './operations/organization.ts'
import { placeOperations } from './operations/places.ts'
import { serviceOperations } from './operations/services.ts'
import { windowOperations } from './operations/window.ts'
import { askAboutPage, readSwitches } from './page-facts.ts'
import { isOffered } from './page-keys.ts'
import { leaveRoomForRail } from './rail-room.ts'

/**
 * Gives a document the operations of its kind, as the global `fwb`. The first wall only: the main process checks every
 * call again. Whatever must hear early events starts before the first question, since they can come while it waits.
 */
export function openBridge(shell: BridgeWorld, platform: string) {
  const desktop = readSwitches(shell.switches)
  const early = hearEarlyEvents(shell, desktop.ownPage)
  leaveRoomForRail(shell, desktop)
  const page = askAboutPage(shell, desktop)
  if (page.ownPage && page.company && !page.remoteClient) answerClientState(shell, page.localOrigin)

  const tools: BridgeTools = { ...createForms(shell, page.ownPage), shell, platform, page, early }
  const operations = {
    ...windowOperations(tools),
    ...fileOperations(tools),
    ...placeOperations(tools),
    ...cloudOperations(tools),
    ...lendingOperations(tools),
    ...serviceOperations(tools),
    ...organizationOperations(tools),
  }
  shell.expose('fwb', Object.fromEntries(Object.entries(operations).filter(([key]) => isOffered(key, page))))
}
