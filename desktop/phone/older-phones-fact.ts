import type { Child } from '../../platform/children.ts'
import type { Log } from '../ground/log.ts'
import { createServerFact } from '../this-computer/server-child/server-fact.ts'
import { deviceCounts, type RelayUsers } from './relay/relay-need.ts'

/** Tells the server how many paired phones lost their way in, because it was one that only older apps need. */
export function createPhoneLinkFact({
  retired,
  server,
  log,
}: {
  /** Whether this computer's secure address is gone for good. */
  retired: () => boolean
  server: () => Child | undefined
  log: Log
}) {
  let seen: RelayUsers | undefined
  const { changed, serverStarted } = createServerFact({
    about: 'phone link',
    message: () => ({ type: 'marlzelk:phone-link', olderPhoneApps: retired() ? deviceCounts(seen).legacy : 0 }),
    server,
    log,
  })

  return {
    observe(state: RelayUsers | undefined) {
      if (state?.devices && !state.error && !state.devicesUnreadable) seen = state
      changed()
    },
    serverStarted,
  }
}
