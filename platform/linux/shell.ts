import { basename, dirname } from 'node:path'
import { englishTexts } from '../desk-texts.ts'
import type { Shell } from '../shell.ts'
import { type Begun, beginLinuxShell, type LinuxShellOptions } from './begin.ts'
import { createBadge } from './bus/badge.ts'
import { createBus, sessionBusAddress, systemBusAddress } from './bus/bus.ts'
import { tellLacking } from './bus/lacking.ts'
import { createNotes } from './bus/notes.ts'
import { createOpening } from './bus/opening.ts'
import { createPower } from './bus/power.ts'
import { hearProxyChanges } from './bus/proxy-changes.ts'
import { createProxyLookUp } from './bus/proxy-lookup.ts'
import { watchReadAloud } from './bus/read-aloud.ts'
import { createSecrets } from './bus/secrets.ts'
import { createTheme } from './bus/theme.ts'
import { createTrays } from './bus/tray.ts'
import { servePort } from './children/serve-port.ts'
import { createStartChild } from './children/start-child.ts'
import { createSheets } from './desk/sheets.ts'
import { createClipboard } from './display/clipboard.ts'
import { openDisplay } from './display/display.ts'
import { watchIdle } from './display/idle.ts'
import { createScreenPictures } from './display/screen-pictures.ts'
import { watchScreens } from './display/screens.ts'
import { createSurfaces } from './display/surfaces.ts'
import { readThemeName, watchThemeName } from './display/theme-name.ts'
import { watchWindowManager } from './display/window-manager.ts'
import { endVainWait } from './engine/vain-wait.ts'
import { createHub } from './hub/hub.ts'
import type { EnginePages } from './pages/engine-page.ts'
import { pageFeatures } from './pages/features/all.ts'
import { preferredColors } from './pages/features/preferred-colors.ts'
import { createPages } from './pages/pages.ts'
import { createEnginePictures } from './pictures/engine-pictures.ts'
import { createPictures } from './pictures/pictures.ts'
import { isAnothers } from './profiles/own-ports.ts'
import { createWindows } from './windows/windows.ts'

/** All of the layer at once, for whoever is in no hurry. */
export async function createLinuxShell(options: LinuxShellOptions): Promise<Shell> {
  return completeShell(beginLinuxShell(options))
}

/** The desktop on Linux: X11 windows of our own, a browser engine's pages in them, and services over D-Bus. */
export async function completeShell(begun: Begun): Promise<Shell> {
  const { options, env, engine, profiles, blanks, life, events } = begun
  const { facts, folder, entry, icon, windowIcon, log } = options
  const display = await openDisplay({ log })
  const [manager, screens, surfaces, idle] = await Promise.all([
    watchWindowManager({ display }),
    watchScreens({ display }),
    createSurfaces({ display, engine }),
    watchIdle({ display }),
  ])
  const lacks = tellLacking(log)
  const session = createBus({ address: sessionBusAddress(env), lacks, log })
  endVainWait({ engine, bus: session })
  const readAloud = watchReadAloud(session)
  const system = createBus({ address: systemBusAddress(env), shared: true, lacks, log })

  const pictures = createPictures(createEnginePictures({ openPage: () => pages.open({}) }))
  const clipboard = createClipboard({ display })
  const hub = createHub({ log })
  const notes = createNotes({ bus: session, app: facts.name, entry, icon, mayComeForward: manager.letForward })
  const { linksFollowed, ...opening } = createOpening({ bus: session, env })
  const theme = createTheme({
    bus: session,
    env,
    themeName: () => readThemeName(display),
    onThemeName: (changed) => void watchThemeName(display, changed),
  })
  const pages: EnginePages = createPages({
    engine,
    surfaces,
    blanks,
    partitionFor: profiles.partitionFor,
    features: [
      profiles.feature,
      hub.feature,
      preferredColors(theme.onUnseen),
      ...pageFeatures({
        engine,
        picture: pictures.read,
        copyPicture: (png) => void clipboard.writePicture(pictures.read(png)),
        pickFiles: (wish, page, signal) => sheets.pickFiles(wish, windows.holding(page), signal),
        notes: { note: notes.note, picture: pictures.read, bringBack: (page) => windows.holding(page)?.show() },
        proxy: profiles,
        awaited: profiles.awaited,
        allowPlain: profiles.allowPlain,
      }),
      ({ page, events: ofPage }) => {
        ofPage.on('gone', (end) => events.emit('page-gone', { page, ...end }))
        return { operations: {} }
      },
    ],
    log,
  })

  engine.onDown(({ code, signal }) =>
    events.emit('helper-gone', { kind: 'engine', reason: signal ? 'killed' : 'crashed', exitCode: code ?? 0 }),
  )
  let atLastStage = false
  events.on('last-stage', () => {
    atLastStage = true
  })
  display.onLost(() => {
    // As the person logs out. The app still ends in order; what this layer would end after it needs the display.
    log('the display is gone')
    begun.screenGone()
    const stopped = engine.stop()
    const exit = () => void stopped.then(() => life.exit(1))
    events.on('last-stage', exit)
    // It was quitting already, and waits for an answer of the display.
    if (atLastStage) exit()
    else life.quit()
  })

  const windows = createWindows({
    display,
    manager,
    screens,
    openPage: pages.open,
    dark: theme.dark,
    icon: pictures.read(windowIcon),
    onMade: (window) => events.emit('window', window),
    onFocus(window) {
      events.emit('focus', window)
      sheets.entered(window)
    },
    onEmpty: begun.emptied,
  })
  const texts = { ...englishTexts }
  const sheets = createSheets({
    windows,
    pages,
    display,
    engine,
    surfaces,
    manager,
    folder,
    appName: facts.name,
    texts,
    quit: life.quit,
    readAloud,
    log,
  })
  const power = createPower({ system, session, idle, app: facts.name, env })
  const secrets = createSecrets({
    bus: session,
    folder: folder('data'),
    app: entry,
    env,
    onUnlock: (run) => power.on('unlock', run),
    log,
  })
  profiles.complete({
    secrets,
    proxiesFor: createProxyLookUp(session),
    openPage: (page) => pages.open(page),
    pickSavePath: (path, page) =>
      sheets.pickSavePath(
        { title: texts.save, startIn: dirname(path), name: basename(path) },
        page && windows.holding(page),
      ),
  })
  begun.complete({
    windows: windows.all,
    leaveStanding: windows.leaveStanding,
    open() {
      hearProxyChanges({ bus: session, changed: profiles.followSystemProxy })
      return theme.ready()
    },
    async end() {
      await clipboard.handOver()
      await profiles.settled()
      await engine.stop()
      await Promise.all([profiles.close(), session.close(), system.close(), linksFollowed()])
      display.close()
    },
  })

  return {
    life,
    windows,
    hub,
    profiles,
    desk: {
      ...sheets,
      setTexts: (given) => void Object.assign(texts, given),
      ...createTrays({ bus: session, id: entry, title: facts.name }),
      ...notes,
      ...createBadge({ bus: session, entry }),
      ...opening,
      clipboard,
      screens: createScreenPictures({ display, screens, pictures }),
      claimShortcut: () => false,
    },
    power,
    secrets,
    pictures,
    startChild: createStartChild({ ahead: begun.ahead, log }),
    keepPort: begun.ahead.keepPort,
    servePort,
    isAnothers,
    dropChildAhead: begun.ahead.drop,
    async updates(needs) {
      const { openUpdateClient } = await import('./updates/update-client.ts')
      return openUpdateClient({ ...needs, life, fetch: profiles.get().fetch, env })
    },
  }
}
