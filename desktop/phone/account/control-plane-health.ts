import { type Clock, isWithin } from '../../ground/clock.ts'
import { succeeds } from '../../ground/steps.ts'
import type { ControlPlaneClient } from './control-plane-client.ts'

/** An answer is good for as long. */
const FRESH_MS = 30_000

/** Whether the control plane can be reached. All who ask at the same time share one request. */
export function createHealth({ client, clock }: { client: Pick<ControlPlaneClient, 'health'>; clock: Clock }) {
  let last: { readonly isWell: boolean; readonly at: number } | undefined
  let asking: Promise<boolean> | undefined

  const health = {
    /** As last heard; not before it was asked. */
    isWell: () => last?.isWell === true,
    heard(isWell: boolean) {
      last = { isWell, at: clock.now() }
    },
    ask(): Promise<boolean> {
      asking ??= succeeds(client.health()).then((isWell) => {
        health.heard(isWell)
        asking = undefined
        return isWell
      })
      return asking
    },
    recent: async (): Promise<boolean> =>
      last && isWithin(FRESH_MS, last.at, clock.now()) ? last.isWell : health.ask(),
  }
  return health
}
