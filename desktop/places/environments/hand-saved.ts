import { listedPlace, type RemoteEntry } from '../../ground/saved-places/environments.ts'

/** Whether the person added the server, set up over SSH or not. Then it belongs to this computer, not to an account. */
export const isHandSaved = (entry: RemoteEntry): boolean => !entry.home && !listedPlace(entry)
