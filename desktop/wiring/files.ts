import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { installComputerChannels } from '../files/computer-channels.ts'
import { installDownloads } from '../files/downloads.ts'
import { installFileChannels } from '../files/file-channels.ts'
import { installFolderPickers } from '../files/folder-pickers.ts'
import { readChosenSkillFolder } from '../files/skill-folder.ts'
import type { createMediaDownloads } from '../native/media-downloads.ts'
import type { AppPermissions } from '../permissions/app-permissions.ts'
import type { PageClasses } from '../senders/page-classes.ts'
import type { LocalServer } from '../server-child/local-server.ts'
import type { NativeText } from '../words/native-text.ts'

/** What pages may do with the person's files, links and clipboard. */
export function wireFiles({
  shell,
  mainWindow,
  senders,
  media,
  server,
  t,
}: {
  shell: Shell
  mainWindow: () => AppWindow | undefined
  senders: PageClasses & { permissions(): AppPermissions | undefined }
  media: ReturnType<typeof createMediaDownloads>
  server: LocalServer
  t: NativeText
}) {
  const { hub, desk, windows, life } = shell
  const isRemoteClient = () => false
  installFileChannels({ shell, ...senders, isRemoteClient, serverPort: () => server.port, t })
  installComputerChannels({ shell, mainWindow, ...senders, t })
  installFolderPickers({
    hub,
    desk,
    windows,
    mainWindow,
    isRemoteClient,
    readSkillFolder: readChosenSkillFolder,
    t,
  })

  return {
    installDownloads: () =>
      installDownloads({
        profile: shell.profiles.get(),
        folder: () => life.folder('downloads'),
        reveal: desk.reveal,
        isTakenCareOf: media.claim,
      }),
  }
}
