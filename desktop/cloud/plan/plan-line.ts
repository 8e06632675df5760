import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'

/** How My Cloud stands, in a few words for the menus of places. */
export function planLine(
  state: CloudAccountState | undefined,
  date: (at: number) => string,
  t: NativeText,
): string | undefined {
  if (state?.status !== 'connected') return undefined
  const { entitlement, trial, machine } = state
  if (entitlement?.plan !== 'pro' || entitlement.status !== 'active') {
    return machine || trial ? t('native.cloud.sub.stopped') : undefined
  }
  if (trial?.state === 'active' || trial?.state === 'ending') {
    return t('native.cloud.sub.trialUntil', { date: date(trial.endsAt) })
  }
  return t(machine?.power?.sleeps ? 'native.cloud.sub.sleeps' : 'native.cloud.sub.alwaysOn')
}
