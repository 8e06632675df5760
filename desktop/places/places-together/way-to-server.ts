import type { RemoteEntry } from '../../ground/saved-places/environments.ts'

export type TunnelState = 'connecting' | 'up' | 'down'
/** The tunnel's state by the id of its saved server; nothing where none is known. */
export type Tunnels = (id: string) => TunnelState | undefined

/**
 * How requests get to a saved server now. One that the app set up over SSH has an address of this computer's own: while
 * its tunnel isn't up, any program here may answer in its place.
 */
export const wayTo = ({ id, ssh }: RemoteEntry, tunnel: Tunnels): TunnelState => (ssh ? (tunnel(id) ?? 'down') : 'up')
