import { createLaunchLog } from '../app/launch/launch-log.ts'
import { installUpdaterChannels } from '../app/updates/updater-channels.ts'
import { agrees } from '../ground/agrees.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { jsonFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'
import { openBlankTerminal } from '../pages/files/blank-terminal.ts'
import { writeClipboardText } from '../pages/files/clipboard-write.ts'
import type { Everywhere } from './everywhere.ts'

/** The app's own updates. They have time until the first window is there. */
export function wireUpdates(
  needs: Everywhere & {
    /** What the app itself is at, and an update would cut off. */
    readonly busy: () => string | undefined
  },
) {
  const { shell, path, preferences, mainWindow, senders, t } = needs
  const { life, desk, hub, updates } = shell
  const { log } = createLaunchLog({ folder: life.folder('logs'), name: 'updater' })
  const logAs =
    (level: 'info' | 'warn'): Log =>
    (line) =>
      log(`[${level}] ${line}`)

  /** Elsewhere an install can need the person, and waits for them. */
  const isQuiet = life.facts.packaged && ['darwin', 'win32'].includes(process.platform)
  const quietRecord = onFirstUse(async () => {
    const { openQuietRecord } = await import('../app/updates/quiet-record.ts')
    return openQuietRecord({ file: jsonFile(path('update-when-quiet.json')), version: life.facts.version })
  })
  async function openQuiet() {
    const [record, { openQuietSignals }] = await Promise.all([quietRecord.open(), import('./open-quiet-updates.ts')])
    return { record, signals: openQuietSignals(needs, needs.busy) }
  }

  /** Nothing ends before the person has read which server wants it. */
  async function confirmRestart(version: string, server: string) {
    const window = mainWindow.current()
    if (!window) return false
    return agrees(
      desk,
      {
        kind: 'question',
        message: t('native.update.forServer', { version, server }),
        detail: t('native.update.forServerDetail'),
        buttons: [t('native.update.restartNow'), t('native.update.notNow')],
        preferred: 0,
      },
      window,
    )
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
          log: logAs('warn'),
        }),
      prefs: preferences,
      quiet: isQuiet ? await openQuiet() : undefined,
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
    /** The last version was installed while the window was closed, and started this launch. */
    reopenedOutOfSight: async () => isQuiet && (await quietRecord.open()).isHiddenStart,
    /** Other pages may know of them now. */
    accountChanged: () => opened()?.tell(),
    unattended: () => opened()?.unattended() ?? 'none',
  }
}
