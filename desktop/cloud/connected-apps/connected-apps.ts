import type { Child } from '../../../platform/children.ts'
import { type Clock, isWithin, realClock } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import type { SecureCredentialStore } from '../../this-computer/credentials/secure-credential-store.ts'
import type { EnvironmentShare } from '../../this-computer/server-child/environment.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { brokerAccess, brokerAddress } from './broker.ts'
import type { CheckInNeeds } from './check-in.ts'

interface Needs extends Omit<CheckInNeeds, 'broker'> {
  readonly packaged: boolean
  readonly isRemoteClient: () => boolean
  /** Keeps the token. Where it can't, each launch would register this computer anew. */
  readonly store: Pick<SecureCredentialStore, 'unreadable' | 'available'>
  /** The ready child. */
  readonly server: () => Child | undefined
  readonly clock?: Clock
}

/** Whoever is signed in and got no token is tried again no more often: their account may offer none. */
const AGAIN_MS = 3_600_000

/** Lets bots use connected apps without a key of the person's own, by a service that comes with their sign-in. */
export function createConnectedApps({ packaged, isRemoteClient, store, server, clock = realClock, ...needs }: Needs) {
  const { env, read, log } = needs
  const broker = brokerAddress({ packaged, env })
  const { inTurn } = createTurns()
  let accountId: string | undefined
  let lookedAt = Number.NEGATIVE_INFINITY

  const environment: EnvironmentShare = {
    name: 'connected apps',
    // The server has a use for the address without a token, too.
    give: () => ({
      KIV_COMPOSIO_BROKER_URL: broker || undefined,
      KIV_COMPOSIO_BROKER_TOKEN: brokerAccess(broker, read())?.token,
    }),
  }

  function tellServer() {
    try {
      server()?.post({ type: 'marlzelk:managed-composio', access: brokerAccess(broker, read()) })
    } catch (error) {
      log(`connected-apps credential sync failed: ${reasonOf(error)}`)
    }
  }

  async function checkInNow() {
    if (store.unreadable())
      return log('skipping connected-apps registration: the credential store was unreadable this launch')
    if (!(await store.available())) return
    const { checkIn } = await import('./check-in.ts')
    await checkIn({ ...needs, broker })
    tellServer()
  }

  /** One at a time: the next looks at what this one has saved. Never fails. */
  function checkIn() {
    if (!packaged || isRemoteClient() || !broker) return
    lookedAt = clock.now()
    inTurn(checkInNow).catch((error) => log(`connected-apps registration failed: ${reasonOf(error)}`))
  }

  return {
    environment,
    tellServer,
    checkIn,
    /** At a launch. Whoever is signed in has been checked in as soon as that was known. */
    async start(signInKnown: Promise<unknown> | undefined) {
      await signInKnown
      if (accountId === undefined) checkIn()
    },
    accountChanged({ account }: Pick<CloudAccountState, 'account'>) {
      if (!account) return
      const isSettled = brokerAccess(broker, read()) !== null || isWithin(AGAIN_MS, lookedAt, clock.now())
      if (account.id === accountId && isSettled) return
      accountId = account.id
      checkIn()
    },
  }
}
export type ConnectedApps = ReturnType<typeof createConnectedApps>
