import { randomUUID } from 'node:crypto'
import type { Log } from '../../ground/log.ts'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import type { MakeId } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

interface Look {
  readonly name?: unknown
  readonly color?: unknown
}
/** The little of an account's state that matters here. */
interface Account<Machine> {
  readonly status: string
  readonly machine?: Machine | null | undefined
}

interface Needs<Machine, State extends Account<Machine>> {
  readonly places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  /** Moves My Cloud's entry to the machine's address, or lets go of it. */
  readonly withoutOldCloudHome: (saved: EnvironmentsState, account: State) => EnvironmentsState
  /** Adds My Cloud's entry, once there is a machine to open. */
  readonly withCloudHome: (
    saved: EnvironmentsState,
    machine: Machine | undefined,
    makeId: MakeId,
    look: Look | undefined,
  ) => EnvironmentsState
  /** What the person chose while the Cloud was set up. */
  readonly chosenLook: () => Look | undefined
  /** What the hosted service lists My Cloud as. */
  readonly listedLook: (account: State) => Look | undefined
  /** The teams' Clouds, and the person's others. */
  readonly followOthers: (account: State) => unknown
  readonly log: Log
}

/** Keeps My Cloud among the saved places, as each new state of the account has it. Never fails. */
export const createCloudInPlaces =
  <Machine, State extends Account<Machine>>(needs: Needs<Machine, State>) =>
  async (account: State): Promise<void> => {
    const { places, log } = needs
    try {
      const saved = places.current()
      const machine = account.status === 'connected' ? (account.machine ?? undefined) : undefined
      const look = needs.chosenLook() ?? needs.listedLook(account)
      const next = needs.withCloudHome(needs.withoutOldCloudHome(saved, account), machine, randomUUID, look)
      if (next !== saved) places.persistEnvironments(next)
      await needs.followOthers(account)
    } catch (error) {
      log(`cloud home: could not list the Cloud machine under Servers (${(error as Error).message})`)
    }
  }
