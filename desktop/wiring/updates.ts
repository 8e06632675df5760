import { createLaunchLog } from '../app/launch/launch-log.ts'
import { installUpdaterChannels } from '../app/updates/updater-channels.ts'
import { onFirstUse } from '../ground/first-use.ts'
import type { Log } from '../ground/log.ts'
import { openBlankTerminal } from '../pages/files/blank-terminal.ts'
import { writeClipboardText } from '../pages/files/clipboard-write.ts'
import type { Everywhere } from './everywhere.ts'

/** The app's own updates. They have time until the first window is there. */
export function wireUpdates({ shell, preferences, mainWindow, senders, t }: Everywhere) {
  const { life, desk, hub, updates } = shell
  const { log } = createLaunchLog({ folder: life.folder('logs'), name: 'updater' })
  const logAs =
    (level: 'info' | 'warn'): Log =>
    (line) =>
      log(`[${level}] ${line}`)

  /** Nothing ends before the person has read which server wants it. */
  async function confirmRestart(version: string, server: string) {
    const window = mainWindow.current()
    if (!window) return false
    const pressed = await desk.ask(
      {
        kind: 'question',
        message: t('native.update.forServer', { version, server }),
        detail: t('native.update.forServerDetail'),
        buttons: [t('native.update.restartNow'), t('native.update.notNow')],
        cancel: 1,
      },
      window,
    )
    return pressed === 0
  }

  const { open, opened } = onFirstUse(async () => {
    const [{ createUpdater }, { wayToInstall }] = await Promise.all([
      import('../app/updates/updater.ts'),
      import('../app/updates/install-ways.ts'),
    ])
    const restart = mainWindow.relaunch
    const updater = createUpdater({
      packaged: life.facts.packaged,
      openClient: () => updates({ restart, log: logAs('info') }),
      wayToInstall: (client) =>
        wayToInstall({
          client,
          restart,
          copy: (text) => writeClipboardText(desk.clipboard, text),
          openTerminal: openBlankTerminal,
        }),
      prefs: preferences,
      confirmRestart,
      log: logAs('warn'),
    })
    updater.onState((view) => {
      const page = mainWindow.current()?.page
      if (page && senders.updaterPageAllowed({ page, frame: page.main })) page.send('update:state', view)
    })
    return updater
  })
  installUpdaterChannels({
    hub,
    pageAllowed: senders.updaterPageAllowed,
    serverPage: senders.activePageOrigin,
    updater: open,
  })

  return {
    open,
    start: async () => (await open()).start(),
    /** Other pages may know of them now. */
    accountChanged: () => opened()?.tell(),
    unattended: () => opened()?.unattended() ?? 'none',
  }
}
