import { createAllWindowsClosedQuit } from '../app/launch/all-windows-closed.ts'
import { installShutdown, quitOnSignals } from '../app/launch/shutdown.ts'
import type { Areas } from './areas.ts'

/** This computer's server has 9.5 s of its own. Before it ends all is kept that is only there, and My Cloud hears of its end. */
const SERVER_AND_CLOUD_MS = 17_000

/** Everything that ends the app, a request to quit, a signal, and the last window that closes; and what ends with it. */
export function wireQuit({
  shell: { life },
  launch,
  appWindows,
  lease,
  credentials,
  localServer,
  startupScreen,
  switching,
  account,
  accounts,
  moves,
  viewers,
  together,
  sshServers,
  serverStatus,
  filesSync,
  app,
  lending,
  awake,
  phone,
  remoteClient,
  computerControl,
  organization,
  talk,
  observation,
  backups,
  log,
}: Areas) {
  const releaseFolder = () => lease.release('data-directory lease release failed')
  const lastWindow = createAllWindowsClosedQuit({
    life,
    platform: process.platform,
    allWindows: appWindows.all,
    stayOpen: () => launch.hiddenStart || launch.quitting || awake.isAlwaysOn(),
  })
  installShutdown({
    life,
    begin() {
      launch.quitting = true
    },
    plan: {
      before: [
        { name: 'talk', run: talk.close },
        { name: 'needs-you pill', run: app.native.needsYou.close },
        { name: 'bots’ browsers', run: viewers.close },
        { name: 'awake', run: awake.close },
        { name: 'routine observation', run: observation.close },
      ],
      closers: [
        { name: 'daily backups', run: backups.close },
        { name: 'organization', run: organization.close },
        { name: 'home window', run: switching.home.close },
        { name: 'lending', run: lending.close },
        { name: 'other accounts', run: accounts.close },
        ...moves.closers,
        { name: 'workspace behind My Cloud', run: together.background.close },
        { name: 'shared folders', run: filesSync.close },
        { name: 'how servers are', run: serverStatus.close },
        { name: 'relay to another computer', run: remoteClient.close },
        { name: 'startup screen', run: () => startupScreen.current()?.dispose() },
      ],
      stops: [
        switching.stop,
        backups.stop,
        { name: 'bots of all places', run: together.close, limitMs: 2_500 },
        lending.stop,
        credentials.stop,
        { name: 'local server', run: () => moves.endServer(localServer.stop), limitMs: SERVER_AND_CLOUD_MS },
        computerControl.stop,
        phone.stop,
        talk.stop,
        ...account.stops,
        accounts.stop,
        ...organization.stops,
      ],
      lastStage: [
        // Until here, servers behind them are told that the app ends.
        { name: 'ssh tunnels', run: sshServers.close },
        { name: 'tailnet share', run: phone.lastStage },
        { name: 'data folder', run: releaseFolder },
        { name: 'tray', run: () => app.native.tray()?.destroy() },
      ],
    },
    log,
  })
  quitOnSignals(life)
  // An end that skips the last stage still gives the folder back.
  process.once('exit', releaseFolder)
  return lastWindow
}
