import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { TeamOrOwnCloud } from '../start/home-places.ts'
import type { Stale } from './place-switch.ts'

/** What the main window can be asked to show of the person's Clouds. */
type ShownCloud = 'cloud' | TeamOrOwnCloud

/** The way to the person's Clouds: it signs in there and loads the page by itself. */
export interface HomeWindow {
  /** Whether My Cloud was asked for and hasn't opened yet. */
  asking(): boolean
  /** Whether this computer's screen is up for a place that opens or is away. */
  standsIn(): boolean
  /** My Cloud's, once it is home. */
  cloudOrigin(): string | undefined
  /** Whether this computer's bots live elsewhere: the copy that stayed here is never shown. */
  away(): boolean
  /** Whether this is the signed-in account's My Cloud, home or not. */
  isMyCloud(origin: string): boolean
  /** Nothing for home, wherever that is. */
  show(place?: ShownCloud): Promise<unknown>
  /** Opens My Cloud, or its settings where a phone is paired, or shows how its making goes. Fails when it can't be reached. */
  openCloud(open?: 'phone'): Promise<unknown>
  openCloudSettings(): unknown
  /** Asks anew where the bots live. */
  refresh(): Promise<unknown>
  /** Opens their home if it is another one now, unless the person looks at a place of their own choice. */
  look(): Promise<unknown>
  /** The same for a window that has nothing of its own to show. */
  resume(): Promise<unknown>
  /** Ends what it was opening, and forgets the place that it showed. */
  cancel(): void
  /** Ends what it was opening, and keeps the place that it shows. */
  stay(): void
}

/** This computer's own workspaces, which the local server runs on in place of the usual folder. */
export interface OwnWorkspaces {
  /** Whether it runs on one now. */
  active(): boolean
  /** The one that the person made and that runs now. */
  profile(): string | undefined
  /** Where home is. */
  mode(): 'cloud' | 'server' | 'local' | null
  open(id: string, stale: Stale): Promise<unknown>
  /** Opens the one that runs, or else the first, beside My Cloud. Fails when it can't. */
  besideHome(stale: Stale): Promise<unknown>
  /** Back to the usual folder. */
  computer(stale: Stale): Promise<unknown>
  /** The place that waits for the server's work; no id for the usual folder. */
  settling(): { readonly id: string | null } | undefined
  /** Ends a switch that still waits for the server's work. */
  cancel(): void
  /** Settles when every switch asked for so far has ended. */
  settled(): Promise<unknown>
}

export interface SavedServers {
  /** Settles once the tunnel to a server is up, or the time has passed. */
  tunnelReady(id: string, ms: number): Promise<unknown>
  /** Whether the server answers. When it doesn't, the person is asked what to do. */
  opens(entry: RemoteEntry, stale: Stale): Promise<boolean>
}
