import type { Shell } from '../../platform/shell.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { otherOwnClouds } from '../cloud/clouds/own-clouds.ts'
import type { CloudPowerGate } from '../cloud/clouds/power-gate.ts'
import type { CloudTarget } from '../cloud/sessions/owner-session.ts'
import type { SessionKeeper } from '../cloud/sessions/session-keeper.ts'
import { onFirstUse } from '../ground/first-use.ts'

/** The person's Clouds as the app works at them by itself, with as few sign-ins as can be. */
export function wireCloudSessions({
  shell: { profiles },
  client,
  myCloud,
  gate,
}: {
  readonly shell: Pick<Shell, 'profiles'>
  readonly client: () => CloudAccountClient | undefined
  readonly myCloud: () => string | undefined
  readonly gate: CloudPowerGate
}) {
  /** The launch doesn't wait for it to load. */
  const { open, opened } = onFirstUse(async () => {
    const { createSessionKeeper } = await import('../cloud/sessions/session-keeper.ts')
    return createSessionKeeper({
      account: () => client()?.state().account?.id,
      isAsleep: (origin) => origin === myCloud() && gate.asleep(),
      fetch: profiles.get().fetch,
    })
  })
  async function code(pair: (account: CloudAccountClient) => ReturnType<CloudAccountClient['pairHome']>) {
    const account = client()
    if (!account) throw new Error('Sign in to Zelk Cloud first.')
    return pair(account)
  }

  return {
    at: async (...cloud: Parameters<SessionKeeper['at']>) => (await open()).at(...cloud),
    giveAway: async (...cloud: Parameters<SessionKeeper['giveAway']>) => opened()?.giveAway(...cloud),
    end: async () => opened()?.end(),
    /** Nothing while there is none. */
    myCloud(): CloudTarget | undefined {
      const origin = myCloud()
      return origin && client() ? { origin, grant: () => code(({ pairHome }) => pairHome(null, 'work')) } : undefined
    },
    /** Another one of the person's own, while it runs. */
    otherCloud(origin: string): CloudTarget | undefined {
      const clouds = otherOwnClouds(client()?.state().clouds)
      const listed = clouds.find((one) => one.origin === origin && one.status === 'ready')
      return listed && { origin, grant: () => code(({ pairHome }) => pairHome(listed.id, 'work')) }
    },
    teamCloud: ({ id, origin }: { readonly id: string; readonly origin: string }): CloudTarget => ({
      origin,
      grant: () => code(({ pairTeam }) => pairTeam(id, 'work')),
    }),
  }
}
