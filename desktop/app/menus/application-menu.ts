import type { MenuItem } from '../../../platform/desk.ts'
import { type ServerMenu, serverMenu } from './server-menu.ts'
import { editMenu, separator, standardItems, viewMenu, windowMenu } from './standard-menus.ts'

export interface ApplicationMenu extends ServerMenu {
  readonly platform: NodeJS.Platform
  readonly appName: string
  readonly onOpenSettings: () => void
  /** The local server's settings file, which can be opened while this computer's own page is on screen. */
  readonly settingsFile?: { readonly enabled: boolean; readonly onOpen: () => void; readonly onReload: () => void }
  /** Who uses this computer, and what stops them; nothing while nobody may. */
  readonly lent?: readonly MenuItem[] | undefined
  /** Missing where the app can't add itself to what starts at login. */
  readonly openAtLogin?: { readonly checked: boolean; readonly onToggle: (on: boolean) => void } | undefined
}

/** The menu of the whole app, as the places, the choices and the language are now. */
export function buildApplicationMenu(menu: ApplicationMenu): MenuItem[] {
  const { platform, lent, t } = menu
  const mac = platform === 'darwin'
  const server = serverMenu(menu)
  return [
    ...(mac ? [appMenu(menu)] : []),
    {
      label: t('native.role.file'),
      items: mac ? [{ role: 'close', label: t('native.role.closeWindow') }] : fileItems(menu),
    },
    editMenu(t, mac),
    ...(server ? [server] : []),
    ...(lent ? [{ label: t('place.local'), items: lent }] : []),
    viewMenu(t, mac),
    windowMenu(t, mac),
  ]
}

/** macOS: the menu under the app's own name. */
function appMenu(menu: ApplicationMenu): MenuItem {
  const { appName: app, t } = menu
  return {
    label: app,
    items: [
      { role: 'about', label: t('native.role.about', { app }) },
      settingsItem(menu),
      ...settingsFileItems(menu),
      ...openAtLoginItems(menu),
      separator,
      { role: 'hide', label: t('native.role.hide', { app }) },
      ...standardItems(t, 'hideOthers', 'unhide', '-'),
      { role: 'quit', label: t('native.role.quitApp', { app }) },
    ],
  }
}

function fileItems(menu: ApplicationMenu): MenuItem[] {
  const { platform, openAtLogin, settingsFile, t } = menu
  return [
    ...settingsFileItems(menu),
    ...(settingsFile ? [separator] : []),
    ...openAtLoginItems(menu),
    ...(openAtLogin ? [separator] : []),
    { role: 'quit', label: t(platform === 'win32' && !openAtLogin ? 'native.role.exit' : 'native.role.quit') },
    // There is no app menu here to hold it, but its keys open Settings all the same.
    { ...settingsItem(menu), visible: false },
  ]
}

const settingsItem = ({ onOpenSettings, t }: ApplicationMenu): MenuItem => ({
  label: t('native.menu.settings'),
  accelerator: 'CmdOrCtrl+,',
  click: onOpenSettings,
})

function settingsFileItems({ settingsFile, t }: ApplicationMenu): MenuItem[] {
  if (!settingsFile) return []
  const { enabled, onOpen, onReload } = settingsFile
  return [
    { id: 'open-settings-file', label: t('native.menu.openSettingsFile'), enabled, click: onOpen },
    { id: 'reload-settings', label: t('native.menu.reloadSettings'), enabled, click: onReload },
  ]
}

function openAtLoginItems({ openAtLogin, t }: ApplicationMenu): MenuItem[] {
  if (!openAtLogin) return []
  const { checked, onToggle } = openAtLogin
  return [
    {
      id: 'open-at-login',
      kind: 'checkbox',
      label: t('native.menu.openAtLogin'),
      checked,
      click: () => onToggle(!checked),
    },
  ]
}
