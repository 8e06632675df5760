import { type Clock, isWithin } from '../../ground/clock.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import { REFRESH_MS } from '../cloud-account/cloud-cadence.ts'

/** The service's last word is asked for anew when it is older. */
const FRESH_MS = 8_000

export type Asked = Pick<CloudAccountClient, 'state' | 'refresh' | 'failingUntil' | 'lastAttemptAt'>

/** Settles once the service has said how the person's Clouds are now, or can't. However often it is asked, it keeps its pace. */
export async function askAnew(client: Asked, { now }: Pick<Clock, 'now'>): Promise<void> {
  const { verifiedAt } = client.state()
  if (verifiedAt !== undefined && isWithin(FRESH_MS, verifiedAt, now())) return
  if (client.failingUntil() > now() && now() - client.lastAttemptAt() < REFRESH_MS) return
  await client.refresh().catch(() => {})
}
