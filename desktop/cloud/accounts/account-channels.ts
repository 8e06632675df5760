import type { Hub, Sender } from '../../../platform/hub.ts'
import { isNoRoom } from '../../ground/full-disk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { accountInUse } from './account-row.ts'
import type { Accounts } from './accounts.ts'

interface Needs {
  readonly hub: Pick<Hub, 'answer'>
  /** For pages of this app's own alone. */
  readonly ownPage: Guard
  /** Whether a page may know who is signed in: those of the person's own places and of their teams'. */
  readonly mayKnow: (from: Sender) => boolean
  /** Once they are there; fails where this computer may have none. */
  readonly accounts: () => Promise<Accounts>
  readonly client: () => CloudAccountClient | undefined
  readonly t: NativeText
}

/** What pages may ask about accounts. None of it switches, nor names an account that waits. */
export function installAccountChannels({ hub, ownPage, mayKnow, accounts, client, t }: Needs) {
  const active = () => accountInUse(client()?.state())
  /** Nobody knows who is signed in while the keyring that keeps it is closed. */
  const isLocked = () => client()?.state().message === 'restore-failed'
  const view = () => ({ active: active(), ...(isLocked() && { locked: true }) })
  const withView = <Answer extends object>(answer: Answer) => ('email' in answer ? { ...answer, view: view() } : answer)
  const cut = (value: unknown, most: number) => (typeof value === 'string' ? value.slice(0, most) : '')

  async function signOut(id: string) {
    try {
      return { ...(await (await accounts()).signOut(id)), view: view() }
    } catch (error) {
      if (isNoRoom(error)) throw new Error(t('native.common.diskFull'))
      // The log has the reason. A page learns none, since it may hold what no page should know.
      return { outcome: 'failed', view: view() }
    }
  }

  const own: Readonly<Record<string, (value: unknown) => unknown>> = {
    'accounts:list': view,
    'accounts:sign-out': (id) => signOut(cut(id, 128)),
    'accounts:add-start': async (email) => (await accounts()).addStart(cut(email, 254)),
    'accounts:add-verify': async (code) => withView(await (await accounts()).addVerify(cut(code, 16))),
    'accounts:add-browser': async () => (await accounts()).addBrowser(),
    'accounts:add-reopen': async () => (await accounts()).addReopen(),
    'accounts:add-result': async () => (await accounts()).addResult(),
    'accounts:add-cancel': async () => (await accounts()).addCancel(),
  }
  answerRows(hub, [
    ...Object.entries(own).map(([channel, run]) => ({
      channel,
      guard: ownPage,
      answer: (_: Sender, value: unknown) => run(value),
    })),
    {
      channel: 'accounts:who',
      guard: (_, answer) => answer,
      answer: (from) => (mayKnow(from) ? { signedIn: active() !== undefined, email: active()?.email } : undefined),
    },
  ])

  return {
    /** Signs the account in use out, wherever the person asks for it. */
    async signOutActive(account: CloudAccountClient): Promise<CloudAccountState> {
      const now = active()
      if (!now) return account.signOut()
      const { outcome } = await (await accounts()).signOut(now.id)
      if (outcome === 'moving') throw new Error(t('native.accounts.moving'))
      // The page says whether the service has heard it.
      await account.revocation()
      return account.state()
    },
  }
}
