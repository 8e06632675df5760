import { succeeds } from '../../ground/steps.ts'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import { readBranding } from './branding.ts'
import { readPolicy, type SavedPolicy } from './policy.ts'
import type { PortalCore, Turn } from './portal-core.ts'
import { organizationEnded, PortalRefusal } from './portal-requests.ts'
import type { PortalState, TextCode } from './portal-state.ts'
import type { Renewal } from './renewal.ts'
import { type Grant, identityOf } from './saved-grant.ts'
import { readSession, type Session } from './session-answers.ts'

const EVERY_MS = 60_000
const SOONEST_MS = 1_000

type End = 'connected' | 'suspended' | 'silent' | 'refused' | 'expired'

/** How a look at the portal can end: what the bots' server has from then on, what is shown, and whether the next one comes. */
const ENDS: {
  readonly [Name in End]: {
    readonly server: 'has it' | 'keeps it' | 'waits' | 'loses it'
    readonly shows: PortalState['status']
    readonly says?: TextCode
    readonly looksAgain: boolean
  }
} = {
  connected: { server: 'has it', shows: 'connected', looksAgain: true },
  /** The organization's own access ended, and may come back. */
  suspended: { server: 'waits', shows: ORGANIZATION_ENDED, looksAgain: true },
  /** The portal, or the bots' server, said nothing of use. */
  silent: { server: 'keeps it', shows: 'unavailable', says: 'retrying', looksAgain: true },
  refused: { server: 'loses it', shows: 'reauth-required', says: 'accessEnded', looksAgain: false },
  expired: { server: 'loses it', shows: 'reauth-required', says: 'expired', looksAgain: false },
}

/** Looks at the portal again and again: what the organization gives and asks of this computer follows from its answer alone. */
export function createLooks(
  core: PortalCore,
  { renew, replace, tellPolicy, followPackages }: Renewal & { followPackages(turn: Turn): Promise<unknown> },
) {
  const { clock, timer, requests } = core
  let underWay: { readonly turn: Turn; readonly look: Promise<PortalState> } | undefined

  /** Looks now, or joins the look that is under way. */
  function refresh(): Promise<PortalState> {
    const signIn = core.signIn()
    if (signIn.at === 'ending') return signIn.done
    const turn = core.turn()
    if (underWay?.turn === turn) return underWay.look
    const begun = {
      turn,
      look: look(turn).finally(() => {
        if (underWay === begun) underWay = undefined
      }),
    }
    underWay = begun
    return begun.look
  }

  async function look(turn: Turn): Promise<PortalState> {
    const grant = core.grant()
    if (!grant || !turn.current()) return core.state()
    const end = core.isLive(grant) ? await askPortal(turn).catch(endOf) : 'expired'
    if (!turn.current()) return core.state()
    const { server, shows, says, looksAgain } = ENDS[end]
    const also = server === 'loses it' ? await endAccess() : await keepAccess(server)
    if (!turn.current()) return core.state()
    const left = (core.grant()?.expiresAt ?? 0) - clock.now()
    if (looksAgain) timer.set(Math.max(SOONEST_MS, Math.min(EVERY_MS, left)), refresh)
    else if (end === 'expired') timer.set(EVERY_MS, lookOnceLive)
    const state = core.publish(core.view(shows, ...(says ? [says] : []), ...also))
    if (end === 'connected') for (const tell of [tellPolicy, followPackages]) void succeeds(tell(turn))
    return state
  }

  /** This computer's time may have run ahead: once it is right, the sign-in counts again. Until then, nobody is asked. */
  async function lookOnceLive(): Promise<void> {
    const grant = core.grant()
    if (grant && core.isLive(grant)) await refresh()
    else timer.set(EVERY_MS, lookOnceLive)
  }

  async function askPortal(turn: Turn): Promise<End> {
    // A server that started anew has lost it.
    if (core.grant()?.policy && !core.isLifted()) await core.tell.policy()
    if (turn.current()) await renew(turn)
    const grant = core.grant()
    if (!grant || !turn.current()) return 'silent'
    const { portalOrigin, token } = grant
    const answer = await requests.json(portalOrigin, '/api/desktop/session', { token, signal: turn.signal })
    const session = readSession(grant, answer)
    if (!session) return 'refused'
    if (turn.current()) await follow(turn, grant, session)
    return 'connected'
  }

  /** Keeps what the organization says, and has the bots' server use its models. Fails when that doesn't confirm. */
  async function follow(turn: Turn, before: Grant, session: Session): Promise<void> {
    const { policy: _, ...identity } = before
    const policy = policyAfter(before, session)
    const { expiresAt } = session.device
    const isNew = expiresAt !== before.expiresAt || JSON.stringify(policy) !== JSON.stringify(before.policy)
    if (isNew) await replace(turn, before, { ...identity, expiresAt, ...(policy && { policy }) })
    const grant = core.grant()
    if (!grant || !turn.current()) return
    const connection = {
      ...identityOf(grant),
      token: session.modelAccessToken,
      expiresAt: grant.expiresAt,
      organizationName: session.organization.name,
      providers: session.providers,
    }
    await core.connect(connection)
    if (!turn.current()) return
    core.setLifted(false)
    core.setCompany({
      connection,
      branding: readBranding(session.branding),
      cloudBackups: Boolean(session.cloudBackups),
      packages: session.library,
    })
  }

  /** After a look without news, a server that started anew still gets what there was. */
  async function keepAccess(server: 'has it' | 'keeps it' | 'waits'): Promise<readonly TextCode[]> {
    const company = core.company()
    if (company && server !== 'has it' && core.isLive(company.connection)) {
      const connection = { ...company.connection, ...(server === 'waits' && { suspended: ORGANIZATION_ENDED }) }
      core.setCompany({ ...company, connection })
      await succeeds(core.connect(connection))
    }
    await core.tell.policy()
    return []
  }

  /** The saved sign-in stays, and the portal isn't asked to end it: that is for the person to do. */
  async function endAccess(): Promise<readonly TextCode[]> {
    core.setCompany(undefined)
    core.setLifted(true)
    void core.packages.clear()
    const grant = core.grant()
    if (grant) await core.tell.identity(identityOf(grant))
    await core.tell.noPolicy()
    return (await succeeds(core.connect(null))) ? [] : ['confirmStopped']
  }

  return { refresh }
}

function endOf(error: unknown): End {
  if (organizationEnded(error)) return 'suspended'
  return error instanceof PortalRefusal && [401, 403].includes(error.status) ? 'refused' : 'silent'
}

/** An answer without a policy takes it away. One that doesn't read keeps the old one: it never allows more. */
function policyAfter({ policy: before }: Grant, { policy: sent, organization }: Session): SavedPolicy | undefined {
  const policy = sent === undefined ? undefined : (readPolicy(sent) ?? before)
  return policy && { ...policy, organizationName: organization.name }
}
