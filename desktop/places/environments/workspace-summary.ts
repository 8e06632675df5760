import {
  activeEnvironment,
  type EnvironmentsState,
  isRemote,
  teamRoleLabel,
} from '../../ground/saved-places/environments.ts'

/** All that a page may learn of the places: the one it is shown at. Its words are the same in every language. */
type WorkspaceSummary =
  | { readonly local: true; readonly name: string; readonly localPath?: string; readonly missing?: boolean }
  | {
      readonly local: false
      readonly name: string
      readonly origin: string
      readonly color?: string
      readonly role?: string
    }

export function workspaceSummary(state: EnvironmentsState): WorkspaceSummary {
  const active = activeEnvironment(state)
  if (!active) return { local: true, name: 'This computer' }
  const { name, color } = active
  // No launch stays on a folder that is gone.
  if (!isRemote(active)) return { local: true, name, localPath: active.dataDir, missing: false }
  const { origin, team } = active
  return { local: false, name, origin, ...(color && { color }), ...(team && { role: teamRoleLabel(team.role) }) }
}
