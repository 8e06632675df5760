import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { launcherLink } from '../../app/links/app-links.ts'
import { icoFromPng } from './icons.ts'
import type { LauncherSystem } from './launcher-system.ts'
import { appKey, windowsAppUserModelId } from './names.ts'

export interface ShortcutFields {
  readonly target: string
  readonly args: string
  readonly description: string
  readonly icon?: string
  readonly iconIndex?: number
  readonly appUserModelId: string
}

/** Windows' own shortcut files. */
export interface Shortcuts {
  /** False when Windows didn't write it. */
  write(path: string, how: 'create' | 'replace', fields: ShortcutFields): boolean
  /** Fails for what is none. */
  read(path: string): { readonly args?: string }
}

/** A shortcut for each app in the Start menu. */
export const windowsLaunchers = ({
  appData,
  icons,
  executable,
  shortcuts,
}: {
  /** The person's roaming application data. */
  appData: string
  /** A folder for the apps' icons. */
  icons: string
  executable: string
  /** None where nothing can be written. */
  shortcuts: Shortcuts | undefined
}): LauncherSystem => ({
  kind: 'shortcut',
  ending: '.lnk',
  folder: join(appData, 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Zelk Apps'),
  target: executable,
  icon: {
    side: 256,
    folder: icons,
    async make(id, png) {
      const file = join(icons, `${appKey(id)}.ico`)
      await mkdir(icons, { recursive: true })
      await writeFile(file, icoFromPng(png))
      return file
    },
  },
  isOf: async (path, id) => shortcuts?.read(path).args?.trim() === launcherLink(id),
  async write(path, { id, name, icon }) {
    const fields = {
      target: executable,
      args: launcherLink(id),
      description: name,
      ...(icon && { icon, iconIndex: 0 }),
      appUserModelId: windowsAppUserModelId(id),
    }
    if (!shortcuts?.write(path, existsSync(path) ? 'replace' : 'create', fields))
      throw new Error(`Windows did not write ${path}`)
    return true
  },
  taskbar: ({ id, name, icon }) => ({
    appId: windowsAppUserModelId(id),
    ...(icon && { appIconPath: icon, appIconIndex: 0 }),
    relaunchCommand: `"${executable}" ${launcherLink(id)}`,
    relaunchDisplayName: name,
  }),
})
