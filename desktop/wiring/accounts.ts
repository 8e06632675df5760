import { installAccountChannels } from '../cloud/accounts/account-channels.ts'
import { circlesToKeep, type WaitingAccount } from '../cloud/accounts/account-circles.ts'
import type { Accounts } from '../cloud/accounts/accounts.ts'
import type { PlaceStash } from '../cloud/accounts/place-stash.ts'
import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { cloudTarget } from '../cloud/cloud-account/cloud-target.ts'
import { realClock, wait } from '../ground/clock.ts'
import { LOCAL_ID, type RemoteEntry } from '../ground/saved-places/environments.ts'
import { reasonOf, succeeds } from '../ground/steps.ts'
import { pageSettled } from '../places/switching/place-switch.ts'
import { showsThisComputer, tellThisComputer } from '../places/switching/shown-page.ts'
import type { Everywhere } from './everywhere.ts'
import type { wireLending } from './lending.ts'
import type { wireMoves } from './moves/moves.ts'
import type { wireRail } from './rail.ts'

const CHANGE_WAIT_MS = 2_500
/** The page of a place that was clicked meanwhile has so long to come. */
const CLICKED_MS = 5_000

/** Several accounts on this computer: one in use, the others a click away. */
export function wireAccounts({
  shell,
  env,
  path,
  places,
  cookieRequests,
  mainWindow,
  switching,
  account,
  rail,
  moves,
  lending,
  t,
  log,
}: Everywhere & {
  rail: ReturnType<typeof wireRail>
  /** These can hold the account in use, and have something to do at its Cloud before it leaves. */
  moves: Pick<ReturnType<typeof wireMoves>, 'holding' | 'aboutToLeave' | 'leaving' | 'accountChanged'>
  lending: () => Pick<ReturnType<typeof wireLending>, 'leaveAccount' | 'goodbyesDone' | 'forget'>
}) {
  const { life, hub, profiles } = shell
  const { clicks, openPlace, home, clean, profiles: workspaces } = switching
  const { packaged } = life.facts
  const opened = Promise.withResolvers<Accounts>()
  let accounts: Accounts | undefined
  let stash: PlaceStash | undefined

  function changed() {
    accounts?.follow()
    tellThisComputer(mainWindow.current(), 'accounts:changed')
    rail.send('accounts:changed')
    rail.changed()
  }

  /** This computer becomes the place on screen with its page: every call of that page would be refused otherwise. */
  async function leaveWindow(left: readonly RemoteEntry[], overtaken: () => boolean) {
    const page = mainWindow.current()?.page
    if (!page) return
    const isTheirs = () => left.some(({ origin }) => origin === URL.parse(page.url())?.origin)
    const stays = () => overtaken() && !isTheirs()
    // Whatever was clicked since takes the window from them by itself.
    if (overtaken()) await Promise.race([pageSettled(mainWindow.current()), wait(realClock, CLICKED_MS)])
    // One that loads may be on its way to any of them.
    const isHere = () => showsThisComputer(mainWindow.current()) && !page.loading()
    if (stays() || isHere()) return
    // This computer would send it straight back to the Cloud that it leaves.
    if (home.away()) return home.leave()
    // A workspace that runs is shown as it is: leaving it would wait for its work.
    const workspace = clean.profile()
    await succeeds(workspace ? workspaces.open(workspace, stays) : openPlace(LOCAL_ID, stays))
    // A place that was clicked since has the window, although it may not show it yet.
    const { activeId } = places.current()
    const isTaken = activeId !== LOCAL_ID && left.every(({ id }) => id !== activeId)
    if (!isTaken && !stays() && !isHere()) await mainWindow.navigate(mainWindow.ownPage())
  }

  async function open() {
    const [{ createAccounts }, { createHandOver }, { createPlaceStash }, { client, ...signIns }] = await Promise.all([
      import('../cloud/accounts/accounts.ts'),
      import('../cloud/accounts/hand-over.ts'),
      import('../cloud/accounts/place-stash.ts'),
      account.signIns(),
    ])
    stash = createPlaceStash({ path: path(cloudTarget(env).places) })
    const handOver = createHandOver({
      places,
      stash,
      mine: account.myCloud,
      circles: () => circlesToKeep(rail.circles()),
      cookieRequests,
      session: profiles.get,
      leaveWindow,
      async ask({ fate }) {
        if (fate !== 'renewed') await moves.aboutToLeave()
      },
      async stopWork({ fate, from }) {
        if (fate !== 'renewed') {
          await moves.leaving()
          lending().leaveAccount(from)
        }
        switching.accountLeaving()
      },
      goodbyes: () => lending().goodbyesDone(),
      endLending: (place) => lending().forget(place),
      placeWindow({ overtaken }) {
        // A click goes on to its place. Nothing waits for a Cloud that wakes.
        if (mainWindow.current() && !clicks.target() && !overtaken()) void home.show()
      },
      tell: changed,
      log,
    })
    accounts = createAccounts({
      ...signIns,
      client: () => client,
      holding: moves.holding,
      handOver,
      watchClicks() {
        const turn = clicks.turn()
        return () => clicks.turn() !== turn
      },
      log,
    })
    // Whatever is asked of them waits for its turn.
    void accounts.start().then(moves.accountChanged)
    opened.resolve(accounts)
  }

  const channels = installAccountChannels({
    hub,
    ownPage: rail.ownPage,
    mayKnow: rail.mayKnowAccount,
    async accounts() {
      if (!packaged) throw new Error(t('native.cloud.needsDesktop'))
      return opened.promise
    },
    client: account.client,
    t,
  })

  return {
    /** Once the saved sign-in was restored. Nothing waits for it. */
    start() {
      if (packaged) void open().catch((error) => log(`accounts: ${reasonOf(error)}`))
    },
    close: () => accounts?.close(),
    /** Settles once no account makes way for another. Answers whether one did. */
    handedOver: async () => (await accounts?.handedOver()) === true,
    /** A quit waits so long for a change that is under way, at whose end a sign-in may have to end. */
    stop: { name: 'change of account', run: () => accounts?.end(), limitMs: CHANGE_WAIT_MS },
    changed,
    waiting(): readonly WaitingAccount[] {
      const others = accounts?.others() ?? []
      return others.flatMap((other) => (stash ? { ...other, ...stash.of(other.id) } : []))
    },
    /** Whether it can't be told whose this computer's bots are. Until the accounts were read, there may be several. */
    several: () => packaged && (accounts?.count() ?? 2) > 1,
    listed: () => accounts?.listed(),
    switchTo: async (id: string) => (await opened.promise).switchTo(id),
    /** Signs in another account in the browser, while the one in use stays. */
    addBrowser: async () => (await opened.promise).addBrowser(),
    /** Turns to an account, or has it sign in in the browser if it doesn't wait here. The one in use stays signed in. */
    async turnTo(id: string | undefined) {
      const { others, switchTo, addBrowser } = await opened.promise
      const isHere = others().some((one) => one.id === id)
      const { outcome } = isHere && id !== undefined ? await switchTo(id) : { outcome: 'gone' }
      if (outcome === 'moving') throw new Error(t('native.home.alreadyMoving'))
      if (outcome !== 'switched') await addBrowser()
    },
    /** Settles once the window is signed out as well. */
    async signOut(client: CloudAccountClient) {
      await (packaged ? channels.signOutActive(client) : client.signOut())
      await accounts?.idle()
      return client.state()
    },
  }
}
