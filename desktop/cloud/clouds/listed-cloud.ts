import type { CloudListEntry } from './cloud-list.ts'

/** What a listed Cloud is like, in the app's own words. */

const closed: Partial<Record<CloudListEntry['status'], 'ended' | 'checkout' | 'payment' | 'setup'>> = {
  ended: 'ended',
  stopped: 'ended',
  checkout: 'checkout',
  payment_problem: 'payment',
  setting_up: 'setup',
}
/** Why a Cloud isn't opened; nothing for one that is. */
export const cloudState = (entry: Pick<CloudListEntry, 'status'> | undefined) => entry && closed[entry.status]

const steps: Readonly<Record<string, number>> = { reserving: 0.15, storage: 0.4, starting: 0.65, checking: 0.9 }
export const stepProgress = (step: string | undefined): number => steps[step ?? ''] ?? 0

/** How far its setup has come, from 0 to 1; nothing for a Cloud that isn't being made. */
export function cloudSetupProgress({ status, setup }: Pick<CloudListEntry, 'status' | 'setup'>): number | undefined {
  if (status === 'checkout') return 0
  return status === 'setting_up' ? (setup?.progress ?? stepProgress(setup?.step)) : undefined
}

/** Whether a release is older than the newest one. Custom builds never are. */
export function olderRelease(version: string | undefined, latest: string | undefined): boolean {
  const [own, newest] = [numbers(version), numbers(latest)]
  if (!own || !newest) return false
  const at = [0, 1, 2, 3].find((index) => (own[index] ?? 0) !== (newest[index] ?? 0))
  return at !== undefined && (own[at] ?? 0) < (newest[at] ?? 0)
}

const numbers = (version = '') => (/^\d+(\.\d+){1,3}$/.test(version) ? version.split('.').map(Number) : undefined)
