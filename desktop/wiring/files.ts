import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { createMediaDownloads } from '../app/native/media-downloads.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import { installComputerChannels } from '../pages/files/computer-channels.ts'
import { installDownloads } from '../pages/files/downloads.ts'
import { installFileChannels } from '../pages/files/file-channels.ts'
import { installFolderPickers } from '../pages/files/folder-pickers.ts'
import { readChosenSkillFolder } from '../pages/files/skill-folder.ts'
import type { AppPermissions } from '../pages/permissions/app-permissions.ts'
import type { PageClasses } from '../pages/senders/page-classes.ts'
import type { LocalServer } from '../this-computer/server-child/local-server.ts'

/** What pages may do with the person's files, links and clipboard. */
export function wireFiles({
  shell,
  isRemoteClient,
  mainWindow,
  senders,
  media,
  server,
  t,
}: {
  shell: Shell
  isRemoteClient: () => boolean
  mainWindow: () => AppWindow | undefined
  senders: PageClasses & { permissions(): AppPermissions | undefined }
  media: ReturnType<typeof createMediaDownloads>
  server: LocalServer
  t: NativeText
}) {
  const { hub, desk, windows, life } = shell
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
        home: life.folder('home'),
        reveal: desk.reveal,
        isTakenCareOf: media.claim,
        tellLost: (name, why) =>
          desk.ask({
            kind: 'warning',
            message: t(why === 'no-room' ? 'native.common.diskFull' : 'native.context.notArrived'),
            detail: name,
            buttons: [t('native.common.ok')],
          }),
      }),
  }
}
