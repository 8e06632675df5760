import * as v from 'valibot'
import { cleaner, isRecord } from '../../ground/forms.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { isRefused, LendingFailure, type LendingRequest, type OwnServerRefusal } from '../loop/lending-request.ts'
import { type Identity, uuid } from './grant.ts'
import type { SignIn } from './standing.ts'

/** What a server can take of this computer. An older one refuses what it doesn't know. */
const TAKEN = [
  'lendingDetails',
  'deviceLink',
  'myChromeLink',
  'botBrowserLink',
  'commandTimeouts',
  'longCommands',
  'fileEdits',
  'lentMcp',
  'mcpCaller',
] as const
export type Taken = ReadonlySet<(typeof TAKEN)[number]>
/** All else reaches further than the person's own servers are ever lent. */
const FOR_OWN_SERVERS: readonly string[] = ['lendingDetails', 'commandTimeouts', 'longCommands', 'fileEdits']

/** The beginning of the account under which a server counts that the person's bots moved to. Its own id follows. */
export const OWN_HOME = 'own:'

const offers = v.fallback(v.record(v.string(), v.unknown()), {})
const readSession = cleaner(v.object({ kind: v.literal('session'), id: uuid, lending: offers }))
const readDescriptor = cleaner(v.object({ environmentId: uuid, capabilities: offers }))

/** Why a server isn't the person's alone, by what it says to this app of its sign-in there; nothing when it is. */
function ownServerRefusal(said: unknown): OwnServerRefusal | undefined {
  const { team, cloudHome, hosted, own } = marksOf(said)
  if (team) return 'team'
  if (cloudHome === true || hosted === true) return 'cloud'
  if (!isAdmin(said)) return 'not-owner'
  return own === true ? undefined : 'shared'
}

const marksOf = (said: unknown): Readonly<Record<string, unknown>> => (isRecord(said) ? said : {})
const isAdmin = (said: unknown) => {
  const { kind, scopes } = marksOf(said)
  return kind === 'session' && Array.isArray(scopes) && scopes.includes('admin')
}

/** Who is on the other side, asked before anything is lent. */
export function createServers({
  request,
  signIn,
  t,
}: {
  readonly request: LendingRequest
  signIn(place: RemoteEntry): SignIn | undefined
  readonly t: NativeText
}) {
  /** By place, from when it was last asked. */
  const taken = new Map<string, Taken>()

  async function describe(place: RemoteEntry) {
    const asked = await Promise.allSettled([request(place, '/api/auth/session'), request(place, DESCRIPTOR)])
    const failed = asked.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []))
    const refused = failed.find((error) => isRefused(Object(error).status))
    if (refused) throw new LendingFailure(refused.message, { status: refused.status, problem: 'connect-first' })
    if (failed.length > 0) throw failed[0]
    const [said, about] = asked.map((one) => (one.status === 'fulfilled' ? one.value : undefined))
    const session = readSession(said)
    const descriptor = readDescriptor(about)
    if (!session || !descriptor)
      throw new LendingFailure('Complete server pairing or sign-in first', { problem: 'connect-first' })
    const refusal = ownServerRefusal(said)
    // A server of one's own tells nobody else that it takes a computer.
    const all = { ...descriptor.capabilities, ...(refusal ? {} : session.lending) }
    const identity: Identity = { sessionId: session.id, environmentId: descriptor.environmentId }
    return { said: marksOf(said), refusal, identity, offers: (what: string) => all[what] === true }
  }
  type Described = Awaited<ReturnType<typeof describe>>

  function requireLending({ offers }: Described) {
    if (!offers('sharedComputers')) throw new LendingFailure('Update this server to enable computer sharing')
  }
  function remember(place: RemoteEntry, { offers }: Described, only: readonly string[] = TAKEN) {
    taken.set(place.id, new Set(TAKEN.filter((what) => offers(what) && only.includes(what))))
  }

  return {
    /** What a place takes, as it said when its identity was last read. */
    takes: (place: string): Taken => taken.get(place) ?? new Set(),

    /** A Cloud of the person's own, or the server of theirs that their bots moved to. */
    async ofCloud(place: RemoteEntry): Promise<Identity> {
      const server = await describe(place)
      const { said, refusal, identity } = server
      const known = signIn(place)
      const home = known?.origin === place.origin && known.accountId?.startsWith(OWN_HOME) && known.accountId
      if (home) {
        const isSame = home === OWN_HOME + identity.environmentId
        if (!isSame || said.own !== true)
          throw new LendingFailure(t('native.lend.homeChanged'), {
            problem: 'not-cloud',
            why: isSame ? refusal : undefined,
          })
      }
      requireLending(server)
      if ((!home && said.cloudHome !== true) || !isAdmin(said))
        throw new LendingFailure('This server is not My Cloud', { problem: 'not-cloud' })
      remember(place, server)
      return identity
    },

    /** A server that is the person's alone, and that they saved by hand. */
    async ofOwn(place: RemoteEntry): Promise<Identity> {
      const server = await describe(place)
      const { said, refusal, identity, offers } = server
      if (refusal) throw new LendingFailure(t('native.lend.notOwnServer'), { problem: 'not-own', why: refusal })
      if (!offers('sharedComputers'))
        throw said.lendingOff === true
          ? new LendingFailure(t('native.lend.sharingOff'), { why: 'off' })
          : new LendingFailure('Update this server to enable computer sharing', { why: 'old' })
      remember(place, server, FOR_OWN_SERVERS)
      return identity
    },

    /** Whether bots of a Cloud can ask the person for this computer. */
    async takesAsks(place: RemoteEntry): Promise<boolean> {
      const server = await describe(place)
      requireLending(server)
      return server.offers('computerAsks')
    },

    /** Any other server. */
    async ofOther(place: RemoteEntry): Promise<Identity> {
      const server = await describe(place)
      requireLending(server)
      remember(place, server, ['fileEdits'])
      return server.identity
    },
  }
}
export type Servers = ReturnType<typeof createServers>
