import { type Clock, realClock } from '../../../ground/clock.ts'
import { type Answer, ask, type Fetch } from '../../../ground/requests.ts'
import { hostOf, type SshRecord, tunnelOrigin } from '../../../ground/saved-places/cleaning.ts'
import { type EnvironmentEntry, isRemote } from '../../../ground/saved-places/environments.ts'
import { reasonOf } from '../../../ground/steps.ts'
import { readDescriptor } from '../../servers/descriptor.ts'
import type { SshTunnels } from '../ssh-tunnels.ts'
import { DEFAULT_FOLDER } from './allowed.ts'
import type { InstallView } from './install-view.ts'
import { Stop } from './stop.ts'

const [TUNNEL_MS, DESCRIPTOR_MS, CODE_MS] = [25_000, 6_000, 10_000]

export interface PairingNeeds {
  readonly tunnels: Pick<SshTunnels, 'ensure' | 'reconnect' | 'stop' | 'ready' | 'view'>
  readonly environments: () => readonly EnvironmentEntry[]
  /** Answers under which id the place is saved. */
  readonly save: (entry: PlaceThere) => string
  /** Without any sign-in, as whoever sits at that machine. */
  readonly fetch: Fetch
  /** The window's own, which keeps the sign-in. */
  readonly sessionFetch: Fetch
  /** As which the server lists this computer. */
  readonly deviceLabel: string
  /** One of this computer's that no place has. */
  readonly freePort: () => Promise<number>
  /** This computer's own server. */
  readonly ownEnvironmentId: () => Promise<string | undefined>
  readonly newId: () => string
  readonly clock?: Clock
}

export interface PlaceThere {
  readonly id: string
  readonly origin: string
  readonly name: string
  readonly ssh: SshRecord
  readonly environmentId: string
}

/** Signs the window in at a server that has just been set up, and makes it one of the person's places. */
export async function pairWithServer(
  there: Omit<SshRecord, 'localPort'>,
  typedName: string,
  needs: PairingNeeds,
): Promise<NonNullable<InstallView['result']>> {
  const { tunnels, newId, freePort, clock = realClock } = needs
  const known = placeOf(there, needs.environments())
  const id = known?.id ?? newId()
  const ssh = { ...there, localPort: known?.ssh.localPort ?? (await freePort()) }
  tunnels.ensure(id, ssh)
  // The server was away, and the next try may be a minute off.
  if (['down', 'noServer'].includes(tunnels.view()[id]?.state ?? '')) tunnels.reconnect(id)
  try {
    if (!(await tunnels.ready(id, TUNNEL_MS))) throw new Stop('tunnel', tunnels.view()[id]?.problem)
    return await signIn()
  } catch (error) {
    if (!known) tunnels.stop(id)
    throw error instanceof Stop ? error : new Stop('pair', reasonOf(error))
  }

  async function signIn() {
    const { fetch, sessionFetch, deviceLabel: label, save, ownEnvironmentId } = needs
    const origin = tunnelOrigin(ssh)
    const server = await readDescriptor(origin, { fetch, signal: AbortSignal.timeout(DESCRIPTOR_MS) })
    if (server === 'notZelk') throw new Stop('notZelk')
    if (typeof server === 'string') throw new Error(server)
    if (server.environmentId === (await ownEnvironmentId())) throw new Stop('itself')

    const ownName = server.label === hostOf(origin) ? there.target : server.label
    const name = typedName || known?.name || (there.target.includes('@') ? ownName : there.target)
    const isSignedIn = async () => {
      const answer = await ask(`${origin}/api/auth/session`, { fetch: sessionFetch, credentials: 'include', clock })
      return isFine(answer) && part(answer, 'kind') === 'session'
    }
    // Each sign-in would be one more in the server's list.
    if (!known || !(await isSignedIn())) {
      const asked = { fetch, method: 'POST', json: { label }, wholeMs: CODE_MS, clock }
      const given = await ask(`${origin}/api/auth/pairing`, asked)
      if (given.outcome === 'nothing') throw given.error
      if ([401, 403].includes(given.status)) throw new Stop('protected')
      const code = isFine(given) && part(given, 'code')
      if (typeof code !== 'string') throw new Stop('mint', String(given.status))
      const redeemed = await ask(`${origin}/api/auth/pair`, {
        ...{ fetch: sessionFetch, credentials: 'include', method: 'POST', headers: { origin }, clock },
        json: { code, cookie: true, label },
      })
      if (redeemed.outcome === 'nothing') throw redeemed.error
      if (!redeemed.ok) throw new Stop('redeem', String(redeemed.status))
    }
    return { id: save({ id, origin, name, ssh, environmentId: server.environmentId }), name, version: server.version }
  }
}

/** The place that an install has already: it may have been reached by another name, or installed anew. */
function placeOf({ folder, install, target }: Omit<SshRecord, 'localPort'>, environments: readonly EnvironmentEntry[]) {
  const there = environments
    .flatMap((entry) => (isRemote(entry) && entry.ssh ? [{ ...entry, ssh: entry.ssh }] : []))
    .filter(({ ssh }) => (ssh.folder || DEFAULT_FOLDER) === folder)
  return there.find(({ ssh }) => install && ssh.install === install) ?? there.find(({ ssh }) => ssh.target === target)
}

const isFine = (answer: Answer) => answer.outcome === 'answer' && answer.ok
const part = (answer: Answer, name: string): unknown =>
  answer.outcome === 'answer' ? (answer.json as Record<string, unknown> | null)?.[name] : undefined
