import { libraryRoute } from '../packages/forms.ts'
import type { PortalCore, Turn } from './portal-core.ts'
import type { Grant } from './saved-grant.ts'

const BACKUPS = /^\/api\/desktop\/backups(\/[0-9a-f-]{36}(\/(complete|abort|download|parts\/\d+))?)?$/

interface BackupRequest {
  readonly method?: string
  readonly body?: object
  /** Calls it off. */
  readonly signal?: AbortSignal
  /** As `generation` answered when the backup began. */
  readonly generation?: number
}

/** What other areas ask the portal in the name of this computer's sign-in. No answer to one is ever used under another. */
export function createRequestsInItsName(core: PortalCore) {
  /** Sends it, unless there is nobody in whose name, or somebody else since. */
  async function inItsName<Answer>(
    words: { readonly changed: string; readonly nobody: string },
    generation: number | undefined,
    send: (grant: Grant, turn: Turn) => Promise<Answer>,
  ): Promise<Answer> {
    const turn = core.turn()
    if (generation !== undefined && generation !== turn.number) throw new Error(words.changed)
    const grant = core.grant()
    if (!grant || !core.company() || !core.isLive(grant)) throw new Error(words.nobody)
    const answer = await send(grant, turn)
    if (!turn.current() || core.grant() !== grant || !core.company() || !core.isLive(grant))
      throw new Error(words.changed)
    return answer
  }

  return {
    /** Another one as soon as somebody signs in or out. */
    generation: () => core.turn().number,

    /** Answers the bytes of a package, or of what lists them. Whoever asked checks them. */
    async fetchPackageBytes(
      route: string,
      maxBytes: number,
      { generation, body }: { readonly generation: number | undefined; readonly body?: object },
    ): Promise<Uint8Array> {
      const limits = libraryRoute(route)
      if (!limits) throw new Error('Unsupported organization library operation.')
      if (body && Buffer.byteLength(JSON.stringify(body)) > (limits.bodyMaxBytes ?? 0))
        throw new Error('The organization library report is too large.')
      const words = {
        changed: 'Your organization connection changed.',
        nobody: 'Reconnect your organization before using its library.',
      }
      const { method, timeoutMs } = limits
      return inItsName(words, generation, ({ portalOrigin, token }, { signal }) =>
        core.requests.bytes(portalOrigin, route, {
          ...{ method, body, token, timeoutMs, signal },
          maxBytes: Math.min(maxBytes, limits.maxBytes),
        }),
      )
    },

    /** Answers the portal's JSON. */
    async requestBackup(route: string, { method, body, signal, generation }: BackupRequest = {}): Promise<unknown> {
      if (!BACKUPS.test(route)) throw new Error('Unsupported company backup operation.')
      const words = {
        changed: 'Your organization connection changed during the backup.',
        nobody: 'Reconnect your organization before using company backups.',
      }
      return inItsName(words, generation, ({ portalOrigin, token }, turn) =>
        core.requests.json(portalOrigin, route, {
          method,
          body,
          token,
          signal: signal ? AbortSignal.any([signal, turn.signal]) : turn.signal,
        }),
      )
    },
  }
}
