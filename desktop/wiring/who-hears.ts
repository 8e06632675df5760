import type { Log } from '../ground/log.ts'
import { runSteps, type Step } from '../ground/steps.ts'
import { tellThisComputer } from '../places/switching/shown-page.ts'
import type { Areas } from './areas.ts'
import type { Tell } from './ground.ts'

/** Who hears of what, in this order. Nobody does before all areas are made. */
export function whoHears(made: () => Areas | undefined, log: Log): Tell {
  function inOrder(hearers: (areas: Areas) => readonly Step[]) {
    const areas = made()
    if (areas) runSteps(hearers(areas), log)
  }
  /** What names the person's places, and the one that is their home. */
  const names = (areas: Areas): Step[] => [
    { name: 'menu', run: areas.app.menu.refresh },
    { name: 'tray', run: () => areas.app.native.tray()?.relabel() },
    { name: 'window title', run: areas.mainWindow.renewTitle },
    { name: 'rail', run: areas.rail.changed },
  ]

  return {
    placesChanged: () =>
      inOrder((areas) => [
        ...names(areas),
        { name: 'ssh servers', run: areas.sshServers.placesChanged },
        { name: 'how servers are', run: areas.serverStatus.placesChanged },
        { name: 'moves', run: areas.moves.placesChanged },
        { name: 'lending', run: areas.lending.changed },
      ]),
    homeChanged: () => inOrder((areas) => [...names(areas), { name: 'key of talk', run: areas.talk.homeChanged }]),
    circlesChanged: () => inOrder((areas) => [{ name: 'rail', run: areas.rail.changed }]),
    accountChanged: (state) =>
      inOrder((areas) => [
        { name: 'saved Clouds', run: () => areas.switching.home.follow(state) },
        { name: 'remembered Cloud', run: () => areas.account.remember(state) },
        { name: 'sleeping Cloud', run: areas.account.gate.changed },
        { name: 'lending', run: areas.lending.changed },
        { name: 'X research', run: () => areas.localServer.facts.includedX.onState(state) },
        { name: 'pages', run: () => areas.localServer.facts.includedPages.onState(state) },
        { name: 'connected apps', run: () => areas.connectedApps.accountChanged(state) },
        { name: 'bought Cloud', run: () => areas.rail.announceAddedCloud(state) },
        { name: 'accounts', run: areas.accounts.changed },
        { name: 'menu', run: areas.app.menu.cloudChanged },
        { name: 'ready Cloud', run: () => areas.app.buying.tellReady(state) },
        { name: 'bots of all places', run: areas.together.scopeChanged },
        { name: 'teams', run: () => areas.teams.changed(state) },
        { name: 'e-mails about updates', run: () => areas.app.updatesConsent.accountChanged(state) },
        { name: 'moves', run: areas.moves.accountChanged },
        { name: 'shared folders', run: areas.filesSync.accountChanged },
        { name: 'updates', run: areas.updates.accountChanged },
        { name: 'page', run: () => tellThisComputer(areas.mainWindow.current(), 'cloud-account:state-changed', state) },
      ]),
    organizationChanged: (state) =>
      inOrder((areas) => [
        { name: 'phone', run: areas.phone.policyChanged },
        { name: 'backups', run: () => areas.backups.organizationChanged(state) },
        { name: 'page', run: () => tellThisComputer(areas.mainWindow.current(), 'organization:state-changed', state) },
      ]),
    serverReady: () =>
      inOrder((areas) => [
        { name: 'windows of this computer', run: areas.mainWindow.followServer },
        { name: 'bots of a backup', run: areas.backups.serverReady },
        { name: 'organization', run: areas.organization.serverReady },
        { name: 'rail', run: areas.rail.changed },
        { name: 'bots of all places', run: areas.together.scopeChanged },
        { name: 'moves', run: areas.moves.serverReady },
        { name: 'Clouds on offer', run: areas.app.buying.offers.serverStarted },
        { name: 'routines', run: areas.awake.serverReady },
        { name: 'launch record', run: areas.telemetry.serverReady },
        { name: 'phone link', run: areas.phone.serverReady },
      ]),
    serverGone: () =>
      inOrder((areas) => [
        { name: 'routines', run: areas.awake.serverGone },
        { name: 'daily backups', run: areas.backups.serverGone },
      ]),
    workspaceChanged: () =>
      inOrder((areas) => [
        { name: 'lending', run: areas.lending.changed },
        { name: 'bots of all places', run: areas.together.scopeChanged },
        { name: 'behind My Cloud', run: areas.together.background.changed },
        { name: 'moves', run: areas.moves.workspaceChanged },
      ]),
    windowMade: (window) =>
      inOrder((areas) => [
        { name: 'launch record', run: () => areas.telemetry.windowMade(window) },
        { name: 'account', run: () => areas.account.watch(window) },
        { name: 'native', run: () => areas.app.native.watch(window) },
        { name: 'places', run: () => areas.switching.watch(window) },
        { name: 'rail', run: () => areas.rail.attach(window) },
        { name: 'messages elsewhere', run: () => areas.inbox.watch(window) },
        { name: 'bots’ browsers', run: () => areas.viewers.watch(window) },
        { name: 'lending', run: areas.lending.windowMade },
        { name: 'ssh servers', run: () => areas.sshServers.watch(window) },
        { name: 'other desktops', run: () => areas.otherDesktops.watch(window) },
      ]),
    pageStopped: () =>
      inOrder((areas) => [
        { name: 'links', run: areas.links.deliver },
        { name: 'menu', run: areas.app.menu.pageChanged },
        { name: 'bots of all places', run: areas.together.arrived },
        { name: 'behind My Cloud', run: areas.together.background.settled },
        { name: 'own home', run: areas.moves.ownHome.arrived },
        { name: 'how servers are', run: areas.serverStatus.pageStopped },
        { name: 'clicked note', run: areas.notifications.arrived },
        { name: 'computer sharing offer', run: areas.lending.pageStopped },
      ]),
    tunnelsChanged: () =>
      inOrder((areas) => [
        // First: a port without its tunnel may be anybody's by now.
        { name: 'links over ssh', run: areas.moves.links.tunnelsChanged },
        { name: 'open bots of other places', run: areas.together.reconcile },
        { name: 'page behind ssh', run: areas.sshServers.changed },
        { name: 'how servers are', run: areas.serverStatus.tunnelsChanged },
        { name: 'bots of all places', run: areas.together.scopeChanged },
        { name: 'links between bots', run: areas.moves.links.lookAnew },
      ]),
  }
}
