import { basename, dirname, join } from 'node:path'
import type { Facts, Folder } from '../life.ts'
import type { Shell } from '../shell.ts'
import { createBadge } from './bus/badge.ts'
import { createBus, sessionBusAddress, systemBusAddress } from './bus/bus.ts'
import { createNotes } from './bus/notes.ts'
import { createOpening } from './bus/opening.ts'
import { createPower } from './bus/power.ts'
import { createSchemes } from './bus/scheme.ts'
import { createSecrets } from './bus/secrets.ts'
import { createTheme } from './bus/theme.ts'
import { createTrays } from './bus/tray.ts'
import { createStartChild } from './children/start-child.ts'
import { createSheets } from './desk/sheets.ts'
import { createClipboard } from './display/clipboard.ts'
import { openDisplay } from './display/display.ts'
import { watchIdle } from './display/idle.ts'
import { watchScreens } from './display/screens.ts'
import { createSurfaces } from './display/surfaces.ts'
import { watchWindowManager } from './display/window-manager.ts'
import { createEngine } from './engine/start-engine.ts'
import { createHub } from './hub/hub.ts'
import { createLife } from './life/life.ts'
import type { EnginePages } from './pages/engine-page.ts'
import { pageFeatures } from './pages/features/all.ts'
import { createPages } from './pages/pages.ts'
import { createJpegEncoder } from './pictures/jpeg.ts'
import { createPictures } from './pictures/pictures.ts'
import { createProfiles } from './profiles/profiles.ts'
import { createWindows } from './windows/windows.ts'

export interface LinuxShellOptions {
  readonly facts: Facts
  readonly folder: (name: Folder) => string
  /** The app's name among desktop entries and window classes. */
  readonly entry: string
  /** The app's icon, a PNG file. */
  readonly icon: string
  /** What starts this app, without its arguments. */
  readonly command: readonly string[]
  readonly args: string[]
  readonly env?: NodeJS.ProcessEnv
  readonly log: (line: string) => void
}

/** The desktop on Linux: X11 windows of our own, a browser engine's pages in them, and services over D-Bus. */
export async function createLinuxShell(options: LinuxShellOptions): Promise<Shell> {
  const { facts, folder, entry, icon, command, args, env = process.env, log } = options
  const display = await openDisplay({ log })
  const [manager, screens, surfaces, idle] = await Promise.all([
    watchWindowManager({ display }),
    watchScreens({ display }),
    createSurfaces({ display }),
    watchIdle({ display }),
  ])
  const session = createBus({ address: sessionBusAddress(env), log })
  const system = createBus({ address: systemBusAddress(env), log })

  const switches = new Map<string, string>()
  if (screens.scale !== 1) switches.set('force-device-scale-factor', String(screens.scale))
  const engineFolder = join(folder('data'), 'engine')
  const engine = createEngine({ folder: engineFolder, switches, ...testPort(env), log })
  engine.onUp(() => surfaces.engineStarted(engine.pid() ?? 0))

  const pictures = createPictures({ encodeJpeg: createJpegEncoder({ openPage: () => pages.open({}) }) })
  const clipboard = createClipboard({ display })
  const hub = createHub({ log })
  const profiles = createProfiles({
    engine,
    folder: engineFolder,
    openPage: (page) => pages.open(page),
    pickSavePath: (path, page) =>
      sheets.pickSavePath(
        { title: 'Save', startIn: dirname(path), name: basename(path) },
        page && windows.holding(page),
      ),
    log,
  })
  const pages: EnginePages = createPages({
    engine,
    surfaces,
    flags: profiles.flags,
    features: [
      profiles.feature,
      hub.feature,
      ...pageFeatures({
        root: engine.root,
        picture: pictures.read,
        copyPicture: (png) => void clipboard.writePicture(pictures.read(png)),
        proxy: profiles,
      }),
      ({ page, events: ofPage }) => {
        ofPage.on('gone', (end) => events.emit('page-gone', { page, ...end }))
        return { operations: {} }
      },
    ],
    log,
  })

  const theme = createTheme({ bus: session, env })
  const { life, events, emptied } = createLife({
    facts,
    folder,
    command,
    args,
    switches,
    locale: languageTag(env),
    engineVersion: engine.version,
    claimScheme: createSchemes({ entry, name: facts.name, icon, command, env, log }).claimScheme,
    windows: () => windows.all(),
    open: theme.ready,
    async end() {
      await clipboard.handOver()
      await engine.stop()
      profiles.close()
      await Promise.all([session.close(), system.close()])
      display.close()
    },
    log,
  })
  engine.onDown(({ code, signal }) =>
    events.emit('helper-gone', { kind: 'engine', reason: signal ? 'killed' : 'crashed', exitCode: code ?? 0 }),
  )
  display.onLost(() => {
    log('the display is gone')
    life.exit(1)
  })

  const windows = createWindows({
    display,
    manager,
    screens,
    openPage: pages.open,
    dark: theme.dark,
    icon: pictures.read(icon),
    onMade: (window) => events.emit('window', window),
    onFocus: (window) => events.emit('focus', window),
    onEmpty: emptied,
  })
  const sheets = createSheets({
    windows,
    pages,
    display,
    engine,
    surfaces,
    manager,
    folder,
    appName: facts.name,
    quit: life.quit,
    log,
  })

  return {
    life,
    windows,
    hub,
    profiles,
    desk: {
      ...sheets,
      ...createTrays({ bus: session, id: entry, title: facts.name }),
      ...createNotes({ bus: session, app: facts.name, entry }),
      ...createBadge({ bus: session, entry }),
      ...createOpening({ bus: session, env }),
      clipboard,
      screens: async () => [],
      claimShortcut: () => false,
    },
    power: createPower({ system, session, idle, app: facts.name, env }),
    secrets: createSecrets({ bus: session, folder: folder('data'), app: entry, env, log }),
    pictures,
    startChild: createStartChild({ log }),
    updates: () => Promise.reject(new Error('updater unavailable')),
  }
}

/** Through this port a test drives every page as a person would. So can any other program: it is for tests alone. */
function testPort({ KIV_TEST_DEVTOOLS_PORT: port }: NodeJS.ProcessEnv): { port?: number } {
  return port ? { port: Number(port) } : {}
}

/** "de_AT.UTF-8" is the tag "de-AT". */
function languageTag({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string {
  const name = (LC_ALL || LC_MESSAGES || LANG || '').split('.')[0]?.replace('_', '-') ?? ''
  return /^[a-z]{2,3}(-[A-Za-z]+)?$/.test(name) ? name : 'en-US'
}
