import type { Clock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import { REFRESH_MS } from '../cloud-account/cloud-cadence.ts'
import { cloudOperationAt } from '../clouds/operation.ts'
import type { HomeWindow } from './home-window.ts'

/** The service's last word is asked for anew when it is older. */
const FRESH_MS = 8_000

type Client = Pick<CloudAccountClient, 'state' | 'refresh' | 'failingUntil' | 'lastAttemptAt'>

/** Tells the page of the place on screen what the service does there that has it down now. */
export function createPageOperation({
  account,
  home,
  clock,
}: {
  account: () => Client | undefined
  home: Pick<HomeWindow, 'pageOrigin' | 'shown'>
  clock: Pick<Clock, 'now'>
}) {
  /** While the service fails, a page that asks on and on changes nothing about its pace. */
  function mayRead({ state, failingUntil, lastAttemptAt }: Client): boolean {
    const now = clock.now()
    const { verifiedAt } = state()
    if (verifiedAt !== undefined && now - verifiedAt < FRESH_MS) return false
    return failingUntil() <= now || now - lastAttemptAt() >= REFRESH_MS
  }

  return async function pageOperation() {
    const client = account()
    if (client?.state().status !== 'connected' || !home.pageOrigin()) return null
    if (mayRead(client)) await client.refresh().catch(() => {})
    const origin = home.pageOrigin()
    const operation = cloudOperationAt(client.state(), origin)
    const shown = home.shown()
    return operation ? withoutMissing({ ...operation, name: shown?.origin === origin ? shown?.name : undefined }) : null
  }
}
