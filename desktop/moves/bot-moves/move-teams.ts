import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { ID } from './move-record.ts'

/** A team that a bot may move into. */
export interface MoveTeam {
  readonly id: string
  readonly name: string
  readonly origin: string
  readonly ready: boolean
}

/** By the hosted service's word alone: nothing that a page says adds a team or changes one. */
export const moveTeams = (state: CloudAccountState | undefined): readonly MoveTeam[] =>
  state?.status !== 'connected'
    ? []
    : (state.teams ?? []).flatMap(({ id, name, machine }) =>
        machine?.origin && ID.test(id) ? [{ id, name, origin: machine.origin, ready: machine.status === 'ready' }] : [],
      )

/** The service has just said that this account isn't in the team. Being offline or signed out says nothing of the kind. */
export const hasLeftTeam = (state: CloudAccountState | undefined, teamId: string): boolean =>
  state?.status === 'connected' &&
  !state.checking &&
  !state.unread?.includes(teamId) &&
  !state.teams?.some(({ id }) => id === teamId)
