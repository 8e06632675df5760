import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { HomeWindow } from './home-window.ts'

interface Needs {
  readonly account: () => CloudAccountClient | undefined
  readonly home: Pick<HomeWindow, 'refresh' | 'look' | 'show' | 'view' | 'listed'>
  /** Takes the account in use off this computer, and with it what the window knows of its places. */
  readonly signOut: (account: CloudAccountClient) => Promise<unknown>
  /** Turns to the account whose bots lived here, beside the one in use; missing where there can be only one. */
  readonly turnToOwner?: (() => Promise<unknown>) | undefined
  /** Takes a Cloud of the person's own off the places. */
  readonly drop: (cloud: { readonly kind: 'own'; readonly id: string; readonly name: string }) => void
}

/** What the person presses on this computer's screen, beside trying again, and on My Cloud's page. */
export function createScreenButtons({ account, home, signOut, turnToOwner, drop }: Needs) {
  return {
    /** This computer's sign-in, again. One that is still good only looks again. */
    async signIn() {
      const client = account()
      if (!client) return
      const { status } = client.state()
      if (status === 'reauth-required') return client.signInAgain()
      if (status === 'connecting') return client.reopen()
      if (status !== 'signed-out') {
        const { other } = await home.refresh()
        if (!other) return home.look()
        if (turnToOwner) return turnToOwner()
        await signOut(client)
        // The turn of another account that is signed in here.
        if (client.state().account) return home.look()
      }
      await client.begin()
    },
    async signOut() {
      const client = account()
      if (client) await signOut(client)
    },
    /** Takes the Cloud that the screen is about off the person's list. */
    async remove() {
      const client = account()
      const cloud = home.listed()
      if (!client || !cloud?.removable || !home.view().removable) return 'unsupported'
      const { id, name, primary } = cloud
      const isUp = () => home.view().removable === true && home.view().name === name
      const outcome = await client.hideCloud(id).then(
        (answer) => answer.outcome,
        () => 'failed',
      )
      if (outcome !== 'removed' && outcome !== 'gone') return outcome
      if (!primary) drop({ kind: 'own', id, name })
      // The person may have gone elsewhere meanwhile.
      if (isUp()) await home.show('cloud')
      return outcome
    },
  }
}
