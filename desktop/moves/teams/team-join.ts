import type { CloudAccountClient } from '../../cloud/cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** Who clicked a link half an hour ago doesn't expect its team any more. */
const WAIT_MS = 30 * 60_000

export interface Team {
  readonly id: string
  readonly name: string
}

/** A link whose team can't open yet. */
interface Waiting {
  readonly teamId: string
  readonly since: number
  /** The person was asked about another address. */
  asked?: true
  /** The next word of the service on who is signed in decides. */
  begun?: true
  /** The saved sign-in was still being read when it was to open. */
  early?: true
}

export const listedTeam = ({ status, teams }: CloudAccountState, teamId: string | undefined): Team | undefined =>
  status === 'connected' ? teams?.find(({ id }) => id === teamId) : undefined

/**
 * Opens the team of a link once somebody is signed in who is in it. A link is a wish, never a key: only the hosted
 * service's word on the account opens anything.
 */
export function createTeamJoin({
  account,
  canOpen,
  addAccount,
  open,
  askForOther,
  reveal,
  showAccount,
  now = Date.now,
  log,
}: {
  /** None where this computer may have no account. */
  readonly account: () => Pick<CloudAccountClient, 'state' | 'refresh' | 'begin' | 'signInAgain'> | undefined
  /** The app can show a window and has read its sign-in. */
  readonly canOpen: () => boolean
  /** Signs in another account, while the one in use stays. */
  readonly addAccount: () => unknown
  readonly open: (team: Team) => unknown
  /** Whether the person wants to sign in with another address than this one. */
  readonly askForOther: (email: string) => Promise<boolean>
  /** Brings the app forward. */
  readonly reveal: () => void
  /** Settings, at the account: they say why nobody could sign in, and offer other ways. */
  readonly showAccount: () => unknown
  readonly now?: () => number
  readonly log: Log
}) {
  let link: Waiting | undefined
  let asking = false

  const waiting = () => {
    if (link && now() >= link.since + WAIT_MS) link = undefined
    return link
  }
  const failed = (error: unknown) => log(`team link: ${reasonOf(error)}`)

  return {
    /** A link was followed. The one that started the app shows nothing before it can open something. */
    request(teamId: string, { launch = false } = {}) {
      link = { teamId, since: now() }
      if (launch) return
      reveal()
      deliver()
    },
    /** Opens what waits, as far as that can be opened now. */
    deliver,
    changed(state: CloudAccountState) {
      const mine = waiting()
      if (!mine || opens(state)) return
      if (mine.early && state.message !== 'restoring') {
        delete mine.early
        deliver()
      } else if (mine.begun) askOnce(mine, state).catch(failed)
    },
  }

  /** Opens the waiting team when this account is in it. It waits no longer then, whatever comes of it. */
  function opens(state: CloudAccountState): boolean {
    const team = listedTeam(state, waiting()?.teamId)
    if (!team) return false
    link = undefined
    open({ id: team.id, name: team.name })
    return true
  }

  function deliver() {
    tryNow().catch(failed)
  }

  async function tryNow() {
    const mine = waiting()
    const client = account()
    if (!canOpen() || !mine || !client) return
    const state = client.state()
    if (state.status === 'signed-out' && state.message === 'restoring') {
      mine.early = true
    } else if (state.status === 'signed-out') {
      log('team link: signing in to open the team')
      mine.begun = true
      const { message } = await client.begin()
      if (message === 'signin-failed') await showAccount()
    } else if (state.status === 'reauth-required') {
      mine.begun = true
      await client.signInAgain()
    } else if (state.status !== 'connecting') {
      // A team that was joined a moment ago isn't in the list yet.
      const fresh = await client.refresh().catch(() => state)
      if (opens(fresh) || waiting() !== mine) return
      mine.begun = true
      await askOnce(mine, fresh)
    }
  }

  /** Tells the person, once for each link, that this account isn't in its team. */
  async function askOnce(mine: Waiting, { status, account, verifiedAt = 0 }: CloudAccountState) {
    // A list from before the link says nothing of a team that was joined a moment ago.
    if (status !== 'connected' || verifiedAt < mine.since) return
    delete mine.begun
    if (mine.asked || asking) return
    mine.asked = true
    asking = true
    try {
      if (await askForOther(account?.email ?? '')) await addAccount()
      else if (link === mine) link = undefined
    } finally {
      asking = false
    }
  }
}
