import type { Child } from '../../../platform/children.ts'
import type { Hub } from '../../../platform/hub.ts'
import { localOnly } from '../../pages/senders/local-origin.ts'
import type { createTrustedApprovalModeCoordinator } from './coordinator.ts'

const CHANNEL = 'approvals:set-trusted-mode'

/** Lets this computer's own page change what its bots may do without asking. */
export function installApprovalModeChannel({
  hub,
  packaged,
  readyServer,
  request,
}: {
  readonly hub: Hub
  readonly packaged: boolean
  readonly readyServer: () => Child | undefined
  readonly request: ReturnType<typeof createTrustedApprovalModeCoordinator>['request']
}) {
  return hub.answer(
    CHANNEL,
    localOnly(CHANNEL, (_from, botId, mode, options) => {
      const child = packaged ? readyServer() : undefined
      if (!child) throw new Error('Full and Custom approval modes require the embedded desktop server')
      return request(child, botId, mode, options as object)
    }),
  )
}
