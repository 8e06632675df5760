import { isWithin } from '../../ground/clock.ts'
import { succeeds } from '../../ground/steps.ts'
import type { PortalConfig } from './portal-config.ts'
import type { GrantStore, PortalCore, Turn } from './portal-core.ts'
import { organizationEnded } from './portal-requests.ts'
import type { Grant } from './saved-grant.ts'
import { readRenewal } from './session-answers.ts'

/** A sign-in that ends sooner is made longer. */
const SOON_MS = 7 * 86_400_000
const RETRY_MS = 3_600_000

/** Keeps a sign-in from running out, and the portal informed of what this computer applies. */
export function createRenewal(
  core: PortalCore,
  {
    config,
    store,
    platform,
    appVersion,
  }: { config: PortalConfig; store: GrantStore; platform: string; appVersion: string | undefined },
) {
  const { clock, requests } = core
  let asked: { readonly deviceId: string; readonly at: number } | undefined
  let toldVersion: number | undefined

  const isDue = ({ deviceId, expiresAt }: Grant) =>
    asked?.deviceId !== deviceId || (expiresAt - clock.now() < SOON_MS && !isWithin(RETRY_MS, asked.at, clock.now()))

  const report = () => ({
    platform,
    ...(appVersion && /^[A-Za-z0-9][A-Za-z0-9.+-]{0,39}$/.test(appVersion) && { appVersion }),
    ...(core.grant()?.policy && { policyVersion: core.grant()?.policy?.version }),
  })
  const post = (route: string, { portalOrigin, token }: Grant, { signal }: Turn) =>
    requests.json(portalOrigin, route, { method: 'POST', body: report(), token, signal })

  /** Puts a changed sign-in in the place of the one in use. One with another token must be on the disk first. */
  async function replace(turn: Turn, before: Grant, next: Grant): Promise<void> {
    const isSaved = await succeeds(store.write(next))
    if (!isSaved && next.token !== before.token) return
    if (turn.current() && core.grant() === before) core.become({ at: 'held', grant: next })
  }

  return {
    replace,

    /** At the first look of a run, and while the end is near. Fails only when the organization's own access has ended. */
    async renew(turn: Turn): Promise<void> {
      const grant = core.grant()
      if (!grant || !isDue(grant)) return
      const isStale = () => !turn.current() || core.grant() !== grant
      asked = { deviceId: grant.deviceId, at: clock.now() }
      try {
        await config.ask(grant, turn)
        if (isStale() || !config.of(grant)?.renews) return
        const answer = readRenewal(grant, await post('/api/desktop/session/renew', grant, turn))
        if (isStale() || !answer) return
        toldVersion = grant.policy?.version
        const { accessToken: token, expiresAt } = answer
        if (token !== grant.token || expiresAt !== grant.expiresAt)
          await replace(turn, grant, { ...grant, token, expiresAt })
      } catch (error) {
        // Whatever else it says, the look that follows decides.
        if (organizationEnded(error)) throw error
      }
    },

    /** Which of its policies the organization finds in force here. */
    async tellPolicy(turn: Turn): Promise<void> {
      const grant = core.grant()
      const version = grant?.policy?.version
      if (!grant || !config.of(grant)?.renews || version === undefined || version === toldVersion) return
      await post('/api/desktop/heartbeat', grant, turn)
      if (core.grant() === grant) toldVersion = version
    },
  }
}
export type Renewal = ReturnType<typeof createRenewal>
