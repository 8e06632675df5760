import type { CloudAccountClient } from '../cloud/cloud-account/cloud-account.ts'
import { createConnectedApps } from '../cloud/connected-apps/connected-apps.ts'
import type { CuaConnection } from '../pages/capabilities/driver-connection.ts'
import { desktopCompanionAccess } from '../phone/remote-client/access.ts'
import { wireCredentials } from './credentials.ts'
import type { Ground } from './ground.ts'
import { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'

/** This computer's own server, and the keys that it is given. */
export function wireThisComputer({
  mainWindow,
  ...ground
}: Ground & {
  mainWindow: () => ReturnType<typeof wireMainWindow>
  account: () => CloudAccountClient | undefined
  viewers: Parameters<typeof wireLocalServer>[0]['viewers']
  phone: () => ReturnType<Parameters<typeof wireLocalServer>[0]['phone']> & { keysCameLate(): void }
  organization: Parameters<typeof wireLocalServer>[0]['organization']
  /** How to reach the driver that sees and drives this screen. */
  computerDriver: () => CuaConnection | undefined
  isAlwaysOn: () => boolean
}) {
  const credentials = wireCredentials({
    ...ground,
    relaunch: () => mainWindow().relaunch(),
    // A start gives them to the server.
    cameLate() {
      // Without them nobody knew that the app is another computer's window.
      if (desktopCompanionAccess(credentials.read(), ground.env)) return mainWindow().relaunch()
      connectedApps.checkIn()
      ground.phone().keysCameLate()
      void localServer.restartQuietly()
    },
    connectedAppsKeyCleared: () => connectedApps.checkIn(),
  })
  const { shell, server } = ground
  const connectedApps = createConnectedApps({
    ...ground,
    ...credentials,
    packaged: shell.life.facts.packaged,
    server: () => (server.ready ? server.proc : undefined),
    registerByAccount: async () => (await ground.account()?.connectedAppsAccess()) ?? null,
    fetch: shell.profiles.get().fetch,
  })
  const localServer = wireLocalServer({ ...ground, credentials, connectedApps })
  return { credentials, connectedApps, localServer }
}
