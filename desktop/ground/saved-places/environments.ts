import { englishText, type NativeText } from '../words/native-text.ts'
import {
  cleanColor,
  type EntryColor,
  hostOf,
  type ListedRecord,
  LOCAL_ID,
  type SshRecord,
  TEAM_ROLES,
} from './cleaning.ts'

export { ENTRY_COLORS, type EntryColor, LOCAL_ID, normalizeOrigin, TEAM_ROLES } from './cleaning.ts'

/** The code of the error when the places can't be saved. */
export const ENVIRONMENTS_SAVE_FAILED = 'environments-save-failed'

interface Entry {
  readonly id: string
  readonly name: string
  readonly color?: EntryColor
}
/** A data folder of this computer's beside its usual one. */
export interface LocalEntry extends Entry {
  readonly kind: 'local'
  readonly dataDir: string
}
/** A server. It is one of four things at most; with none of their marks, the person saved it by hand. */
export interface RemoteEntry extends Entry {
  readonly kind: 'remote'
  readonly origin: string
  /** The person let its page use the microphone. */
  readonly microphone?: true
  /** My Cloud. */
  readonly home?: true
  /** A team's Cloud, listed by the hosted service. */
  readonly team?: ListedRecord
  /** Another Cloud of the person's own, listed by the hosted service. */
  readonly cloud?: ListedRecord
  /** Set up by this app, and reached through a tunnel. */
  readonly ssh?: SshRecord
}
export type EnvironmentEntry = LocalEntry | RemoteEntry

/** The person's places, without a single secret. A plain value: each change is a new one. */
export interface EnvironmentsState {
  readonly environments: readonly EnvironmentEntry[]
  /** The place on screen. */
  readonly activeId: string
  /** This computer's own colour. */
  readonly localColor?: EntryColor
}

export const isRemote = (entry: EnvironmentEntry | undefined): entry is RemoteEntry => entry?.kind === 'remote'

/** What tells a place from another of its name. */
export const whereIs = (entry: EnvironmentEntry) => (isRemote(entry) ? hostOf(entry.origin) : entry.dataDir)

/** The saved place on screen; none for this computer. */
export const activeEnvironment = ({ environments, activeId }: EnvironmentsState) =>
  environments.find(({ id }) => id === activeId)

/** The server on screen. A folder is this computer with other data, so it is none. */
export function activeRemote(state: EnvironmentsState): RemoteEntry | undefined {
  const active = activeEnvironment(state)
  return isRemote(active) ? active : undefined
}

/** The place with this id, in the same shape for this computer as for the others. */
export function savedPlace(state: EnvironmentsState, id = state.activeId) {
  if (id !== LOCAL_ID) return state.environments.find((entry) => entry.id === id)
  const color = cleanColor(state.localColor)
  return { id, kind: 'local' as const, name: 'This computer', ...(color && { color }) }
}

/** What the main window may show: this computer's pages first. */
export const allowedOrigins = ({ environments }: EnvironmentsState, localOrigin: string): ReadonlySet<string> =>
  new Set([localOrigin, ...environments.filter(isRemote).map(({ origin }) => origin)])

/** How many servers there are beside My Cloud. */
export const otherPlaces = ({ environments }: EnvironmentsState, homeOrigin: string | undefined): number =>
  environments.filter((entry) => isRemote(entry) && entry.origin !== homeOrigin).length

/** Whether the hosted service lists the place, and takes it away. */
export const listedPlace = (entry: EnvironmentEntry): boolean =>
  isRemote(entry) && (entry.team !== undefined || entry.cloud !== undefined)

/** My Cloud once it is home, then what the hosted service lists, then the rest; each group as it was saved. */
export const inPlaceOrder = (entries: readonly EnvironmentEntry[], homeOrigin?: string) =>
  entries.toSorted((a, b) => placeRank(a, homeOrigin) - placeRank(b, homeOrigin))

function placeRank(entry: EnvironmentEntry, homeOrigin: string | undefined): number {
  if (isRemote(entry) && entry.origin === homeOrigin) return 0
  return listedPlace(entry) ? 1 : 2
}

export const teamRoleLabel = (role: string, t: NativeText = englishText.t): string =>
  t(`native.teamRole.${TEAM_ROLES.find((known) => known === role) ?? 'member'}`)

/** The name of My Cloud's saved place until the person picks another. */
export const CLOUD_HOME_NAME = 'My Cloud'

/** Where My Cloud was last, by the saved places alone: a hint until the sign-in has spoken, and never its word. */
export function savedCloudHomeOrigin({ environments }: EnvironmentsState): string | undefined {
  const servers = environments.filter(isRemote)
  return (servers.find(({ home }) => home) ?? servers.find(({ name }) => name === CLOUD_HOME_NAME))?.origin
}
