import type { Sender } from '../../../platform/hub.ts'
import type { Shell } from '../../../platform/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { AppPermissions } from '../permissions/app-permissions.ts'
import { answerRows, type Row } from '../senders/channel-rows.ts'
import { type Guard, localOnly } from '../senders/local-origin.ts'
import { openBlankTerminal } from './blank-terminal.ts'
import { writeClipboardText } from './clipboard-write.ts'
import { externalLinkUrl } from './external-link.ts'
import { askForMicrophone, type MicrophoneAccess, microphoneStatus, openPrivacySettings } from './privacy-settings.ts'

const LONGEST_QUESTION = 4096

export interface ComputerChannelNeeds {
  readonly shell: Pick<Shell, 'hub' | 'desk'>
  readonly mainWindow: () => AppWindow | undefined
  readonly thisComputerOnly: Guard
  /** This computer's own page, in the main window, while that shows this computer. */
  readonly localWorkspaceOnly: Guard
  /** Nothing until the pages' permissions are in force. */
  readonly permissions: () => Pick<AppPermissions, 'pageMicrophone'> | undefined
  /** Where the system asks for it by itself, as macOS does. */
  readonly microphone?: MicrophoneAccess
  readonly t: NativeText
  readonly platform?: NodeJS.Platform
}

/** Lets pages use what this computer offers beside its files: clipboard, browser, terminal, screen and questions. */
export function installComputerChannels(needs: ComputerChannelNeeds) {
  const { shell, mainWindow, thisComputerOnly, localWorkspaceOnly, permissions, microphone, t } = needs
  const { platform = process.platform } = needs
  const { hub, desk } = shell
  const anyPage: Guard = (_channel, handler) => handler

  const rows: Row[] = [
    {
      channel: 'clipboard:write-text',
      guard: thisComputerOnly,
      answer: (_from, text) => writeClipboardText(desk.clipboard, text),
    },
    {
      // Opened from here, a link still works when the click that asked for it is long past.
      channel: 'desktop:open-external',
      guard: thisComputerOnly,
      async answer(_from, url) {
        await desk.openLink(externalLinkUrl(url))
        return true
      },
    },
    { channel: 'screen:frame', guard: localOnly, answer: pictureOfScreen },
    {
      // The person reads the command and pastes it: no program is ever given a page's text.
      channel: 'engine:open-terminal',
      guard: localOnly,
      async answer(_from, command) {
        if (typeof command !== 'string' || !command.trim()) return false
        await desk.clipboard.writeText(command)
        return openBlankTerminal(platform)
      },
    },
    {
      channel: 'perm:status',
      guard: anyPage,
      answer: (from) => ({
        mic: microphoneStatus(microphone),
        pageMic: permissions()?.pageMicrophone(from) ?? 'refused',
      }),
    },
    { channel: 'perm:request-mic', guard: thisComputerOnly, answer: () => askForMicrophone(microphone) },
    {
      channel: 'perm:open-settings',
      guard: thisComputerOnly,
      answer: (_from, pane) => openPrivacySettings(pane, { available: platform === 'darwin', openLink: desk.openLink }),
    },
    { channel: 'dialog:confirm', guard: localWorkspaceOnly, answer: answerQuestion },
  ]
  answerRows(hub, rows)

  async function pictureOfScreen(): Promise<string | null> {
    if (platform !== 'darwin' && platform !== 'win32') return null
    const [screen] = await desk.screens({ width: 1280, height: 800 })
    return screen?.thumbnail.dataUrl() ?? null
  }

  async function answerQuestion(_from: Sender, message: unknown): Promise<boolean> {
    if (typeof message !== 'string' || !message.trim() || message.length > LONGEST_QUESTION) return false
    const window = mainWindow()
    const buttons = [t('native.common.ok'), t('native.common.cancel')]
    return window !== undefined && agrees(desk, { message, buttons }, window)
  }
}
