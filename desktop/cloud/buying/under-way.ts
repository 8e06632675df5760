import type { CloudAccountState } from '../clouds/account-state.ts'

/** Whether the person is buying a Cloud, or waits for one that they bought. */
export const isBuying = (state: CloudAccountState | undefined): boolean =>
  state !== undefined &&
  ((state.checkout !== undefined && !state.checkout.done) ||
    (state.adding !== undefined && !state.adding.done) ||
    state.purchase !== undefined ||
    state.machine?.status === 'provisioning')
