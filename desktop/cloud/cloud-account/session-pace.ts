import { jittered, jitteredBelow } from '../../ground/backoff.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { anyOperation, OPERATION_REFRESH_MS } from '../clouds/operation.ts'
import { otherOwnClouds } from '../clouds/own-clouds.ts'
import { planMachine } from '../clouds/team-plan.ts'
import { IDLE_REFRESH_MS, PAYING_REFRESH_MS, REFRESH_MS } from './cloud-cadence.ts'

const SETUP_REFRESH_MS = 15_000
const ASLEEP_REFRESH_MS = 15_000

interface Watching {
  readonly state: CloudAccountState
  /** The person pays for something in their browser. */
  readonly paying: boolean
  /** Somebody looks at the app. */
  readonly attended: boolean
  /** Background work waits for a Cloud that sleeps. */
  readonly awaitingWake: boolean
}

/** How soon the session is read again after a good read: the first case that applies. */
const paces: readonly { readonly when: (now: Watching) => boolean; readonly ms: number }[] = [
  { when: ({ paying }) => paying, ms: PAYING_REFRESH_MS },
  { when: ({ state }) => beingSetUp(state), ms: SETUP_REFRESH_MS },
  { when: ({ awaitingWake }) => awaitingWake, ms: ASLEEP_REFRESH_MS },
  { when: ({ state }) => anyOperation(state.machine, state.clouds), ms: OPERATION_REFRESH_MS },
  { when: ({ attended }) => attended, ms: REFRESH_MS },
]

export function sessionPace(now: Watching, random: () => number): number {
  const pace = paces.find(({ when }) => when(now))
  return pace ? jitteredBelow(pace.ms, random) : jittered(IDLE_REFRESH_MS, random)
}

/** Something is set up or paid for. */
function beingSetUp(state: CloudAccountState): boolean {
  const machine = planMachine(state)
  return (
    machine?.status === 'provisioning' ||
    (state.entitlement?.status === 'active' && !machine) ||
    state.purchase !== undefined ||
    otherOwnClouds(state.clouds).some(({ status }) => status === 'setting_up')
  )
}
