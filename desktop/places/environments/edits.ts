import {
  cleanColor,
  cleanDataDir,
  cleanId,
  cleanName,
  cleanSsh,
  type EntryColor,
  folderKey,
  hostOf,
  LOCAL_ID,
  MAX_NAME,
  normalizeOrigin,
  oneLine,
  type SshRecord,
  tunnelOrigin,
} from '../../ground/saved-places/cleaning.ts'
import {
  type EnvironmentEntry,
  type EnvironmentsState,
  isRemote,
  type LocalEntry,
  type RemoteEntry,
  savedPlace,
} from '../../ground/saved-places/environments.ts'

/** Makes the id of a new entry; asked once for each. */
export type MakeId = () => string

// A change that changes nothing answers the very value it was given, so that callers can tell whether to save. Where they
// find their place, `withEnvironment`, `withMicrophone`, `withActive` and `withoutEnvironment` always answer a new one.

/** A server that this app set up. The same install stays one place, also under another address or tunnel. */
export function withSsh(
  state: EnvironmentsState,
  input: { id?: string; origin: string; name?: string; ssh: SshRecord },
  makeId: MakeId,
): EnvironmentsState {
  const ssh = cleanSsh(input.ssh)
  const origin = normalizeOrigin(input.origin)
  if (!ssh || !origin || origin !== tunnelOrigin(ssh)) return state

  const servers = state.environments.filter(isRemote)
  const there = serverAt(state, origin)
  const found =
    servers.find(({ id }) => id === input.id) ??
    there ??
    servers.find((entry) => ssh.install && entry.ssh?.install === ssh.install && entry.ssh.folder === ssh.folder)
  // Two places at one address would leave only one of them after the next start.
  if (found && there && there !== found) return state
  if (found) return withEntry(state, { ...marked(found, { ssh }), origin, name: cleanName(input.name, found.name) })

  const wanted = cleanId(input.id)
  const id = wanted && !savedPlace(state, wanted) ? wanted : makeId()
  return withNewEntry(state, { id, kind: 'remote', name: cleanName(input.name, hostOf(origin)), origin, ssh })
}

export type LocalRefusal = 'name' | 'path' | 'duplicate' | 'nested'

/** A data folder under a name. No folder may hold another's data, nor this computer's own hold one. */
export function withLocalEnvironment(
  state: EnvironmentsState,
  input: { name: unknown; dataDir: unknown },
  makeId: MakeId,
  defaultDir: string,
): { readonly ok: true; readonly state: EnvironmentsState } | { readonly ok: false; readonly error: LocalRefusal } {
  const refused = (error: LocalRefusal) => ({ ok: false, error }) as const
  const name = oneLine(input.name)
  if (!name || name.length > MAX_NAME) return refused('name')
  const dataDir = cleanDataDir(input.dataDir)
  if (!dataDir) return refused('path')

  const key = folderKey(dataDir)
  const others = state.environments.flatMap((entry) => (isRemote(entry) ? [] : [folderKey(entry.dataDir)]))
  if (others.includes(key)) return refused('duplicate')
  if (others.some((other) => other.startsWith(key) || key.startsWith(other))) return refused('nested')
  if (defaultDir && key.startsWith(folderKey(defaultDir))) return refused('nested')
  return { ok: true, state: withNewEntry(state, { id: makeId(), kind: 'local', name, dataDir }) }
}

/** Gives a place its colour, or takes it away with null. */
export function withPlaceColor(state: EnvironmentsState, id: string, color: unknown): EnvironmentsState {
  const place = savedPlace(state, id)
  const chosen = cleanColor(color)
  if (!place || (color !== null && !chosen) || place.color === chosen) return state
  if (id !== LOCAL_ID) return withEntry(state, coloured(place as EnvironmentEntry, chosen))
  const { localColor: _, ...rest } = state
  return { ...rest, ...(chosen && { localColor: chosen }) }
}

/** The person's own name for a server. Nothing comes back when there is no such server, or no name in it. */
export function withPlaceName(state: EnvironmentsState, id: string, input: unknown): EnvironmentsState | undefined {
  const entry = state.environments.find((other) => other.id === id)
  const name = cleanName(input, '')
  if (!isRemote(entry) || !name) return undefined
  return name === entry.name ? state : withEntry(state, { ...entry, name })
}

/** The name and colour that a server's owner chose for it. */
export function withEnvironmentLook(
  state: EnvironmentsState,
  origin: string,
  look: { readonly name?: unknown; readonly color?: unknown } | null | undefined,
): EnvironmentsState {
  const entry = serverAt(state, normalizeOrigin(origin))
  if (!entry || !look) return state
  const name = cleanName(look.name, entry.name)
  const color = cleanColor(look.color) ?? entry.color
  return name === entry.name && color === entry.color ? state : withEntry(state, coloured({ ...entry, name }, color))
}

/** A server that the person saved by hand, or its new name. */
export function withEnvironment(
  state: EnvironmentsState,
  input: { readonly origin: unknown; readonly name?: unknown },
  makeId: MakeId,
): EnvironmentsState {
  const origin = normalizeOrigin(input.origin)
  if (!origin) return state
  const entry = serverAt(state, origin)
  if (entry) return withEntry(state, { ...entry, name: cleanName(input.name, entry.name) })
  return withNewEntry(state, { id: makeId(), kind: 'remote', name: cleanName(input.name, hostOf(origin)), origin })
}

/** The person let the server's page use the microphone. */
export function withMicrophone(state: EnvironmentsState, id: string): EnvironmentsState {
  const entry = state.environments.find((other) => other.id === id)
  return isRemote(entry) ? withEntry(state, { ...entry, microphone: true }) : state
}

export const withActive = (state: EnvironmentsState, id: string): EnvironmentsState =>
  savedPlace(state, id) ? { ...state, activeId: id } : state

export const withoutEnvironment = (state: EnvironmentsState, id: string): EnvironmentsState => ({
  ...state,
  environments: state.environments.filter((entry) => entry.id !== id),
  activeId: state.activeId === id ? LOCAL_ID : state.activeId,
})

export const serverAt = ({ environments }: EnvironmentsState, origin: string | undefined) =>
  environments.filter(isRemote).find((entry) => entry.origin === origin)

export const withNewEntry = (state: EnvironmentsState, entry: EnvironmentEntry): EnvironmentsState => ({
  ...state,
  environments: [...state.environments, entry],
})

export const withEntry = (state: EnvironmentsState, entry: EnvironmentEntry): EnvironmentsState => ({
  ...state,
  environments: state.environments.map((other) => (other.id === entry.id ? entry : other)),
})

/** Makes a server what the mark says, and nothing else any more. */
export function marked(entry: RemoteEntry, mark: Pick<RemoteEntry, 'team' | 'cloud' | 'ssh'>): RemoteEntry {
  const { home: _home, team: _team, cloud: _cloud, ssh: _ssh, ...plain } = entry
  return { ...plain, ...mark }
}

export function coloured<Place extends LocalEntry | RemoteEntry>(entry: Place, color: EntryColor | undefined): Place {
  const { color: _, ...plain } = entry
  return { ...plain, ...(color && { color }) } as Place
}
