import type { Sending } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { readEnvironmentId, readFreezeMarker } from './own-copy-files.ts'

/** Asks this computer's server. */
export type ServerRequest = (route: string, options?: Partial<Sending>) => Promise<Response>

/** The code of a request that was refused because another folder's server runs. */
const NOT_OWN_COPY = 'clean-workspace'

/**
 * A move's requests are for the server on this computer's own data folder. Another folder's server would be carried or
 * frozen in its place, so it hears none of them; two questions are answered from the data folder's files instead.
 */
export const guardOwnCopy =
  ({ dataDir, ownCopy, t }: { dataDir: () => string; ownCopy: () => boolean; t: NativeText }) =>
  (request: ServerRequest): ServerRequest =>
  async (route, options) => {
    if (ownCopy()) return request(route, options)
    if ((options?.method ?? 'GET').toUpperCase() === 'GET') {
      if (route === '/api/move/freeze') return Response.json(readFreezeMarker(dataDir()))
      if (route === DESCRIPTOR) return Response.json({ environmentId: readEnvironmentId(dataDir()) })
    }
    throw Object.assign(new Error(t('native.home.ownCopyNotRunning')), { code: NOT_OWN_COPY })
  }
