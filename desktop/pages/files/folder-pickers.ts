import type { Desk } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { isLocalSender, localOnly } from '../senders/local-origin.ts'

interface FolderPickerNeeds {
  readonly hub: Hub
  readonly desk: Desk
  readonly windows: Windows
  readonly mainWindow: () => AppWindow | undefined
  /** Whether this app shows another computer, where a path of this one means nothing. */
  readonly isRemoteClient: () => boolean
  /** Reads a chosen folder as a skill's files. */
  readonly readSkillFolder: (path: string) => Promise<object>
  readonly t: NativeText
}

/** Lets this computer's own page ask for a working folder, and for a skill, which the desktop reads for it. */
export function installFolderPickers(needs: FolderPickerNeeds) {
  const { hub, desk, windows, mainWindow, isRemoteClient, readSkillFolder, t } = needs

  const pickWorkingFolder = async ({ page }: Sender, current: unknown) => {
    const startIn = typeof current === 'string' && current ? { startIn: current } : {}
    const title = t('native.picker.workingFolder')
    return (await desk.pickFolder({ title, ...startIn }, windows.holding(page))) ?? null
  }

  const pickSkillFolder = async (from: Sender) => {
    const window = requireMainWindow(from, mainWindow())
    if (isRemoteClient()) return null
    const path = await desk.pickFolder({ title: t('native.picker.skillFolder') }, window)
    // The page can have gone elsewhere during each wait.
    if (!path || !isLocalSender(from)) return null
    const skill = await readSkillFolder(path).catch(() => ({ error: 'unreadable' }))
    return isLocalSender(from) ? skill : null
  }

  hub.answer('desktop:pick-folder', localOnly('desktop:pick-folder', pickWorkingFolder))
  hub.answer('desktop:pick-skill-folder', localOnly('desktop:pick-skill-folder', pickSkillFolder))
}

function requireMainWindow({ page, frame }: Sender, window: AppWindow | undefined): AppWindow {
  if (!window?.alive() || page !== window.page || frame !== page.main) {
    throw new Error('The desktop client window is unavailable')
  }
  return window
}
