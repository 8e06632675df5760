import type { WaitingAccount } from '../../cloud/accounts/account-circles.ts'
import { realClock, wait } from '../../ground/clock.ts'
import { reasonOf, runSteps } from '../../ground/steps.ts'
import type { PlacesTogether } from '../../places/places-together/places-together.ts'
import { wireBotLinks } from './bot-links.ts'
import type { LeavingHomeNeeds } from './leaving-home.ts'
import type { LentComputer } from './lent-computer.ts'
import { wireOneHome } from './one-home.ts'
import { wireOwnHome } from './own-home.ts'
import { wirePlaceMoves } from './place-moves.ts'
import { wireTeamMoves } from './team-moves.ts'
import { wireTwoPlaces } from './two-places.ts'

/** A quit waits so long for Clouds that don't answer. */
const LET_GO_MS = 2_000
const SIGN_OUT_MS = 1_000

/** Bots on their way, all together or one by one, and the links between those that live apart. */
export function wireMoves(
  needs: LeavingHomeNeeds & {
    /** Who is signed in here. */
    readonly accounts: () => { several(): boolean; readonly waiting: () => readonly WaitingAccount[] }
    readonly together: () => PlacesTogether
    readonly lending: () => LentComputer
  },
) {
  const { switching, accounts, together, lending, tell, log } = needs
  const ownHome = wireOwnHome({
    ...needs,
    changed: [
      { name: 'home', run: tell.homeChanged },
      { name: 'line of the move', run: () => toCloud.tell() },
      { name: 'lending', run: () => lending().changed() },
    ],
    isSharing: () => toCloud.isSharing(),
    chosen: [
      { name: 'move to My Cloud', run: () => toCloud.look() },
      { name: 'bots between places', run: () => single.look() },
    ],
  })
  const intoTeams = wireTeamMoves({
    ...needs,
    openTeam: switching.openTeam,
    shared: async () => (await toCloud.open()).shared,
    changed: () => toCloud.tell(),
  })
  const toCloud = wireOneHome({
    ...needs,
    severalAccounts: () => accounts().several(),
    waitingAccounts: () => accounts().waiting(),
    ownHome,
    teamMove: intoTeams.line,
    // One that waits for another account must not keep this one in use.
    botsMoving: () => intoTeams.underWay() || (single.underWay() && !toCloud.isAnothers()),
    cancelSingle: () => single.cancelAll(),
    livesAt: (server, bot) => single.livesAt(server, bot),
  })
  const single = wirePlaceMoves({
    ...needs,
    ownServers: () => together().ownServers,
    shared: async () => (await toCloud.open()).shared,
    backFromCloud: async (move) => (await toCloud.open()).backFromCloud(move),
  })
  const links = wireBotLinks(needs)
  const twoPlaces = wireTwoPlaces({ ...needs, ownHome })

  const allToCloud = { name: 'move to My Cloud', run: toCloud.look }
  const allToServer = { name: 'own home', run: ownHome.look }
  const oneByOne = { name: 'bots between places', run: single.look }

  return {
    ownHome,
    links,
    holding: toCloud.holding,
    underWay: toCloud.underWay,
    /** Bots are on their way at this very moment: the end of the app would cut into that. */
    busy: () => toCloud.busy() || ownHome.busy(),
    comingHome: toCloud.comingHome,
    aboutToLeave: toCloud.aboutToLeave,
    async leaving() {
      await toCloud.leaving()
      // Nothing else is asked at a Cloud in the name of somebody who has left.
      void needs.account.sessions.end()
    },
    /**
     * Ends this computer's server. Bots on their way go on where they were, and the app signs out at Clouds last: until then
     * it has something to say there.
     */
    async endServer(end: () => Promise<unknown>) {
      const letGo = Promise.all([intoTeams.letGo(), single.letGo()]).catch((error) => log(`moves: ${reasonOf(error)}`))
      await Promise.race([letGo, wait(realClock, LET_GO_MS)])
      await toCloud.endServer(end)
      await Promise.race([needs.account.sessions.end(), wait(realClock, SIGN_OUT_MS)])
    },
    /** Who looks again at what has changed, in order. */
    placesChanged() {
      if (!needs.isRemoteClient()) void single.look()
      // The place that was offered to them can be gone.
      twoPlaces.changed()
    },
    serverReady: () =>
      runSteps(
        [
          { name: 'links between bots', run: links.serverChanged },
          oneByOne,
          allToServer,
          { name: 'move to My Cloud', run: toCloud.serverReady },
        ],
        log,
      ),
    accountChanged: () =>
      runSteps(
        [
          { name: 'bots into teams', run: intoTeams.look },
          oneByOne,
          { name: 'links between bots', run: links.lookAnew },
          allToCloud,
        ],
        log,
      ),
    workspaceChanged: () => runSteps([allToCloud, allToServer], log),
    closers: [
      { name: 'move to My Cloud', run: toCloud.close },
      { name: 'own home', run: ownHome.close },
      { name: 'bots in two places', run: twoPlaces.close },
      { name: 'links between bots', run: links.close },
    ],
  }
}
