import type { Shell } from '../../platform/shell.ts'
import type { Log } from '../launch/launch-log.ts'
import type { LaunchState } from '../launch/launch-state.ts'
import { handleLoadFailures } from '../main-window/load-failures.ts'
import { createMainWindow } from '../main-window/main-window.ts'
import { fenceNavigation } from '../main-window/navigation-fences.ts'
import { createSendToPage } from '../main-window/page-messages.ts'
import { onlyThisComputer } from '../main-window/place-on-screen.ts'
import { createRelaunch } from '../main-window/relaunch.ts'
import { installWindowControls } from '../main-window/window-controls.ts'
import type { LocalServer } from '../server-child/local-server.ts'
import type { NativeText } from '../words/native-text.ts'

interface Needs {
  readonly shell: Shell
  readonly launch: LaunchState
  readonly server: LocalServer
  readonly developmentPage: string
  /** A page came to rest in the window: what waited for one can go. */
  readonly pageStopped: () => void
  readonly t: NativeText
  readonly log: Log
}

/** The main window with everything that watches over it. */
export function wireMainWindow({ shell, launch, server, developmentPage, pageStopped, t, log }: Needs) {
  const { packaged, version } = shell.life.facts
  const place = onlyThisComputer
  const localOrigin = () => (packaged ? `http://127.0.0.1:${server.port}` : new URL(developmentPage).origin)
  const sendToPage = createSendToPage({ place, localOrigin })

  const window = createMainWindow({
    windows: shell.windows,
    options: () => ({ title: 'Marlzelk', box: { width: 1040, height: 760 }, least: { width: 840, height: 620 } }),
    bridge: {
      script: '',
      switches: () => [`--kiv-local-origin=${localOrigin()}`, `--kiv-app-version=${version}`],
    },
    wire(made) {
      launch.hiddenStart = false
      fenceNavigation(made.page, { place, localOrigin, frameAllowed: () => true, log })
      handleLoadFailures(made, {
        place,
        localOrigin,
        localPageFailed() {},
        unreachableCause: () => undefined,
        desk: shell.desk,
        t,
        log,
      })
      made.page.on('stopped', pageStopped)
    },
    load: () => void window.navigate(packaged ? `${localOrigin()}/` : developmentPage),
    cancelOpening: place.cancelOpening,
  })
  installWindowControls({ hub: shell.hub, windows: shell.windows, mainWindow: window.current })

  return {
    ...window,
    localOrigin,
    sendToPage: (channel: string, value: unknown) => sendToPage(window.current(), channel, value),
    relaunch: createRelaunch({ life: shell.life, launch }),
  }
}
