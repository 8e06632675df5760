import { createComputerControl } from '../lending/computer-control/computer-control.ts'
import { createScreenControl } from '../lending/computer-control/screen/screen-control.ts'
import type { Everywhere } from './everywhere.ts'
import type { Ground } from './ground.ts'

export type ComputerControlNeeds = Ground &
  Pick<Everywhere, 'localServer' | 'senders'> & {
    /** Apps and screen may be lent now, or not any more. */
    readonly screenChanged: () => unknown
  }

/** Makes what starts the driver, and what lending knows of it. */
export function openComputerControl({
  shell: { life },
  env,
  path,
  isRemoteClient,
  localServer,
  senders,
  screenChanged,
  t,
  log,
}: ComputerControlNeeds) {
  const control = createComputerControl({
    place: { platform: process.platform, env, packaged: life.facts.packaged, folder: life.folder },
    path,
    followers: [
      { name: "this computer's bots", run: localServer.facts.localComputer.changed },
      { name: 'log', run: (record) => screen.changed(record) },
      { name: 'pages', run: senders.broadcastDesktopCapabilities },
      { name: 'lending', run: screenChanged },
    ],
    t,
    log: (line) => log(`[cua] ${line}`),
  })
  const screen = createScreenControl({
    connection: () => control.connection() ?? { mode: 'unavailable', reason: 'not-started' },
    remote: isRemoteClient,
    request: control.request,
    log,
  })
  return { control, screen }
}
