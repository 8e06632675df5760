import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { ConnectionStore } from '../connection-store.ts'
import type { LinuxRuntime } from './linux-runtime.ts'
import type { OptIn } from './opt-in.ts'
import { type Why, why } from './reasons.ts'
import { type LinuxConnection, notReady } from './runtime-records.ts'

/** Stands where screen control can't work at all: it says why, whatever is asked of it. */
export function createUnavailableRuntime({
  store,
  optIn,
  forget = false,
  changed,
  reason = why('invalidBundle'),
  compositor,
  log,
}: {
  store: Pick<ConnectionStore, 'persistEnd'>
  optIn: Pick<OptIn, 'turnOff'>
  /** An earlier yes of the person's doesn't count for another desktop. */
  forget?: boolean
  changed(record: LinuxConnection): void
  reason?: Why
  compositor?: string | undefined
  log: Log
}): LinuxRuntime {
  if (forget)
    try {
      optIn.turnOff()
    } catch (error) {
      log(`Failed to clear unsafe Linux local-control preference: ${reasonOf(error)}`)
    }
  const { reasonCode, message } = reason
  const own = { enabled: false, status: 'unavailable', reasonCode, message, ...(compositor && { compositor }) } as const
  const record: LinuxConnection = notReady(own)
  store.persistEnd(record)
  changed(record)
  const answer = async () => record
  return {
    connection: () => record,
    initialize: answer,
    enable: answer,
    retry: answer,
    disable: answer,
    shutdown: answer,
  }
}
