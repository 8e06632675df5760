import { join } from 'node:path'
import type { Sender } from '../../../platform/hub.ts'
import type { Shell } from '../../../platform/shell.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows, type Row } from '../senders/channel-rows.ts'
import { type Guard, localOnly } from '../senders/local-origin.ts'
import { gatherDiagnostics, writeForOwner } from './diagnostics-export.ts'
import { diagnosticsFileName } from './diagnostics-report.ts'
import { openFolder, openLogsFolder, revealInFolder } from './file-manager.ts'
import { defaultSaveName } from './free-names.ts'
import { openHtmlCopy } from './html-copy.ts'
import { withSavableFile } from './savable-file.ts'

/** As long as one click of the person's counts for what a page asks. */
const CLICK_MS = 5_000

interface FileChannelNeeds {
  readonly shell: Pick<Shell, 'hub' | 'desk' | 'windows' | 'life'>
  readonly thisComputerOnly: Guard
  readonly localOrHome: Guard
  /** Whether this app shows another computer, whose files a page's paths then name. */
  readonly isRemoteClient: () => boolean
  readonly serverPort: () => number
  readonly t: NativeText
  readonly clock?: Clock
}

/** Lets pages save, show and open files. Their paths come from text that a model wrote. */
export function installFileChannels(needs: FileChannelNeeds) {
  const { shell, thisComputerOnly, localOrHome, isRemoteClient, serverPort, t, clock = realClock } = needs
  const { hub, desk, windows, life } = shell

  const rows: Row[] = [
    { channel: 'desktop:save-file', guard: localOnly, answer: saveFile },
    {
      channel: 'desktop:reveal-file',
      guard: localOnly,
      answer(_from, path) {
        if (isRemoteClient()) throw new Error('That file is on the computer this app is connected to')
        return revealInFolder(path, { reveal: desk.reveal })
      },
    },
    {
      channel: 'desktop:open-folder',
      guard: localOnly,
      answer(_from, path) {
        if (isRemoteClient()) throw new Error('That folder is on the computer this app is connected to')
        return openFolder(path, { open: desk.openPath })
      },
    },
    {
      channel: 'desktop:open-html',
      guard: thisComputerOnly,
      answer: (_from, source, name) =>
        openHtmlCopy(source, name, { dir: join(life.folder('data'), 'open-html'), open: desk.openPath, t }),
    },
    {
      channel: 'desktop:open-logs',
      guard: localOrHome,
      answer: oneAtATime(() => openLogsFolder(life.folder('logs'), { open: desk.openPath }), CLICK_MS),
    },
    { channel: 'desktop:export-diagnostics', guard: localOrHome, answer: oneAtATime(exportDiagnostics) },
  ]
  answerRows(hub, rows)

  /** A team's page may ask, too, and could cover the screen with windows. All that it asks meanwhile gets one answer. */
  function oneAtATime<Result>(run: (from: Sender) => Promise<Result>, restMs = 0) {
    let last: Promise<Result> | undefined
    const over = () => {
      last = undefined
    }
    return (from: Sender) => {
      last ??= run(from).finally(() => (restMs ? clock.after(restMs, over) : over()))
      return last
    }
  }

  async function saveFile({ page }: Sender, path: unknown): Promise<string | null> {
    return withSavableFile(path, { home: life.folder('home') }, async ({ name, copyTo }) => {
      const startIn = life.folder('downloads')
      const title = t('native.picker.saveWhere')
      const question = { title, message: title, button: t('native.picker.save'), startIn }
      const proposed = await defaultSaveName(startIn, name)
      const chosen = await desk.pickSavePath({ ...question, name: proposed }, windows.holding(page))
      if (!chosen) return null
      await copyTo(chosen)
      desk.reveal(chosen)
      return chosen
    })
  }

  async function exportDiagnostics({ page }: Sender): Promise<string | null> {
    const report = await gatherDiagnostics({ life, serverPort })
    const filters = [{ name: t('native.picker.textFilter'), extensions: ['txt'] }]
    const question = { title: t('native.picker.diagnostics'), name: diagnosticsFileName(), filters }
    const chosen = await desk.pickSavePath(question, windows.holding(page))
    if (!chosen) return null
    await writeForOwner(chosen, report)
    return chosen
  }
}
