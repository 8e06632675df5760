import { join } from 'node:path'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import { accountFullName } from '../app/native/account-name.ts'
import type { DesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { drawCalmly, relabelDesktop } from '../app/preferences/desktop-text.ts'
import { installPreferenceChannels } from '../app/preferences/preferences-channels.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'
import { runSteps } from '../ground/steps.ts'
import { deskTexts } from '../ground/words/desk-texts.ts'
import type { NativeWords } from '../ground/words/native-text.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireMenus } from './menus.ts'
import type { wireNative } from './native.ts'
import type { wireSenders } from './senders.ts'

/** The person's choices for this computer, and the language in which the desktop speaks. */
export function wirePreferences({
  shell,
  preferences,
  defaultDir,
  env,
  mainWindow,
  appWindows,
  senders,
  native,
  menu,
  lending,
  tellRail,
  cloudOffered,
  words,
  log,
}: {
  shell: Shell
  preferences: DesktopPrefs
  /** This computer's usual data folder. */
  defaultDir: string
  env: NodeJS.ProcessEnv
  mainWindow: ReturnType<typeof wireMainWindow>
  appWindows: AppWindows
  senders: ReturnType<typeof wireSenders>
  native: ReturnType<typeof wireNative>
  menu: ReturnType<typeof wireMenus>
  /** Has words of its own in the tray. */
  lending: () => { relabel(): void }
  tellRail: (channel: string, value: string) => void
  /** Whether this app sells Clouds; may take a while to know. */
  cloudOffered: () => Promise<boolean>
  words: NativeWords
  log: Log
}) {
  const { packaged } = shell.life.facts
  const drawWords = () => {
    shell.desk.setTexts(deskTexts(words.t, words.language()))
    relabelDesktop({
      menu: menu.refresh,
      trays: [native.tray(), lending()],
      title: mainWindow.renewTitle,
      badge: mainWindow.renewBadge,
    })
  }
  const relabel = drawCalmly(() => runSteps([{ name: 'words', run: drawWords }], log))
  installPreferenceChannels({
    hub: shell.hub,
    preferences,
    pageKind: senders.pageKind,
    cloudOffered,
    localConfig: jsonFile(join(defaultDir, 'config.json')).read,
    systemName: accountFullName,
    usageData: { silenced: () => !packaged || env.KIV_SMOKE_TEST === '1' || Boolean(env.CI), chosen() {} },
    language: { words, relabel, mainWindow: mainWindow.current, appWindows: appWindows.all, tellRail },
    frame: {
      made: mainWindow.frameMade,
      restarts: process.platform === 'win32',
      changed: senders.broadcastDesktopCapabilities,
    },
    log,
  })

  /** Puts the words of this launch's language on whatever has some. */
  return { relabel }
}
