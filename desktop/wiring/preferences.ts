import { join } from 'node:path'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import { accountFullName } from '../app/native/account-name.ts'
import type { DesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { drawCalmly, relabelDesktop } from '../app/preferences/desktop-text.ts'
import { installPreferenceChannels } from '../app/preferences/preferences-channels.ts'
import { installConsentChannels } from '../app/updates/consent-channels.ts'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'
import { runSteps, succeeds } from '../ground/steps.ts'
import { deskTexts } from '../ground/words/desk-texts.ts'
import type { NativeWords } from '../ground/words/native-text.ts'
import { isSilenced } from '../pages/files/privacy-switches.ts'
import type { Account } from './account.ts'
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
  account,
  native,
  menu,
  lending,
  talk,
  tellRail,
  cloudOffered,
  usageChosen,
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
  account: Account
  native: ReturnType<typeof wireNative>
  menu: ReturnType<typeof wireMenus>
  /** Has words of its own in the tray. */
  lending: () => { relabel(): void }
  /** Its box may stand open. */
  talk: { relabel(): void }
  tellRail: (channel: string, value: string) => void
  /** Whether this app sells Clouds; may take a while to know. */
  cloudOffered: () => Promise<boolean>
  /** The person has said whether the makers may hear how the app is used. */
  usageChosen: () => void
  words: NativeWords
  log: Log
}) {
  const { packaged } = shell.life.facts
  const drawWords = () => {
    shell.desk.setTexts(deskTexts(words.t, words.language()))
    relabelDesktop({
      menu: menu.refresh,
      others: [native.tray(), lending(), talk],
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
    usageData: { silenced: () => isSilenced({ packaged, env }), chosen: usageChosen },
    language: { words, relabel, mainWindow: mainWindow.current, appWindows: appWindows.all, tellRail },
    frame: {
      made: mainWindow.frameMade,
      restarts: process.platform === 'win32',
      changed: senders.broadcastDesktopCapabilities,
    },
    log,
  })

  const consent = onFirstUse(async () => {
    const { createUpdatesConsent } = await import('../app/updates/consent.ts')
    return createUpdatesConsent({ prefs: preferences, account: account.client, available: cloudOffered })
  })
  installConsentChannels({
    hub: shell.hub,
    pageKind: senders.pageKind,
    async consent() {
      // Whoever is signed in may have answered on another computer.
      if (account.allowed()) await account.opened()
      await account.restoring()
      return consent.open()
    },
  })

  return {
    /** Puts the words of this launch's language on whatever has some. */
    relabel,
    updatesConsent: {
      /** Sends what the service couldn't be told before, once it is known who is signed in. */
      async start() {
        await account.signIns()
        await succeeds(consent.open().then(({ sync }) => sync()))
      },
      accountChanged: (state: CloudAccountState) => consent.opened()?.accountChanged(state),
    },
  }
}
