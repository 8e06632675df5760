import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { commandLine, desktopEntry } from '../../../platform/desktop-entry.ts'
import { launcherLink } from '../../app/links/app-links.ts'
import { replaceFile } from '../../ground/json-file.ts'
import type { LauncherSystem } from './launcher-system.ts'
import { appKey } from './names.ts'

/** Names the app in its launcher. One without it is the person's own. */
const MARK = 'X-Marlzelk-LocalApp'

const entryName = (id: string) => `zelk-app-${id}`

/** A desktop entry for each app, in the person's own data folder. */
export function linuxLaunchers({
  dataHome,
  command,
}: {
  dataHome: string
  /** What starts the desktop app: the program, then its arguments. */
  command: readonly string[]
}): LauncherSystem {
  const icons = join(dataHome, 'icons', 'zelk-apps')

  return {
    kind: 'desktop-entry',
    ending: '.desktop',
    folder: join(dataHome, 'applications'),
    target: commandLine(command),
    fileOf: (id) => `${entryName(id)}.desktop`,
    icon: {
      side: 256,
      folder: icons,
      async make(id, png) {
        const file = join(icons, `zelk-app-${appKey(id)}.png`)
        await mkdir(icons, { recursive: true })
        replaceFile(file, png, { mode: 0o644 })
        return file
      },
    },
    isOf: async (path, id) => (await readFile(path, 'utf8')).split('\n').includes(`${MARK}=${id}`),
    async write(path, { id, name, icon, windowClass, onDesktop }) {
      const entry = desktopEntry({
        Version: '1.0',
        Name: name,
        Exec: commandLine([...command, launcherLink(id)]),
        Icon: icon,
        Terminal: 'false',
        Categories: 'Utility;',
        StartupWMClass: windowClass,
        [MARK]: id,
      })
      // A full disk leaves the one before, and no empty file that would be nobody's. Desktops start only what may run.
      replaceFile(path, entry, { mode: onDesktop ? 0o755 : 0o644 })
      return true
    },
    // Some panels show it, and none reads other letters.
    windowClass: ({ id, name }, others) => (/^[ -~]+$/.test(name) && !others.includes(name) ? name : entryName(id)),
    taskbar: ({ id, icon, windowClass = entryName(id) }, readPicture) => ({
      entry: entryName(id),
      windowClass,
      ...(icon && { icon: readPicture(icon) }),
    }),
  }
}
