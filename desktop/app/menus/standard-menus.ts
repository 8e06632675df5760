import type { MenuItem, MenuRole } from '../../../platform/desk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

export const separator: MenuItem = { kind: 'separator' }

const textOf = {
  undo: 'native.role.undo',
  redo: 'native.role.redo',
  cut: 'native.role.cut',
  copy: 'native.role.copy',
  paste: 'native.role.paste',
  pasteAndMatchStyle: 'native.role.pasteAndMatchStyle',
  delete: 'native.role.delete',
  selectAll: 'native.role.selectAll',
  showSubstitutions: 'native.role.showSubstitutions',
  toggleSmartQuotes: 'native.role.smartQuotes',
  toggleSmartDashes: 'native.role.smartDashes',
  toggleTextReplacement: 'native.role.textReplacement',
  startSpeaking: 'native.role.startSpeaking',
  stopSpeaking: 'native.role.stopSpeaking',
  reload: 'native.role.reload',
  forceReload: 'native.role.forceReload',
  toggleDevTools: 'native.role.toggleDevTools',
  resetZoom: 'native.role.actualSize',
  zoomIn: 'native.role.zoomIn',
  zoomOut: 'native.role.zoomOut',
  togglefullscreen: 'native.role.toggleFullScreen',
  minimize: 'native.role.minimize',
  zoom: 'native.role.zoom',
  front: 'native.role.front',
  hideOthers: 'native.role.hideOthers',
  unhide: 'native.role.unhide',
  close: 'native.role.close',
  quit: 'native.role.quit',
} satisfies { [Role in MenuRole]?: string }

/** Standard actions in the person's language; "-" draws a line. */
export const standardItems = (t: NativeText, ...roles: readonly (keyof typeof textOf | '-')[]): MenuItem[] =>
  roles.map((role) => (role === '-' ? separator : { role, label: t(textOf[role]) }))

export function editMenu(t: NativeText, mac: boolean): MenuItem {
  const items = standardItems(t, 'undo', 'redo', '-', 'cut', 'copy', 'paste')
  const rest = mac ? macEditItems(t) : standardItems(t, 'delete', '-', 'selectAll')
  return { label: t('native.role.edit'), items: [...items, ...rest] }
}

const macEditItems = (t: NativeText): MenuItem[] => [
  ...standardItems(t, 'pasteAndMatchStyle', 'delete', 'selectAll', '-'),
  {
    label: t('native.role.substitutions'),
    items: standardItems(
      t,
      'showSubstitutions',
      '-',
      'toggleSmartQuotes',
      'toggleSmartDashes',
      'toggleTextReplacement',
    ),
  },
  { label: t('native.role.speech'), items: standardItems(t, 'startSpeaking', 'stopSpeaking') },
]

export const viewMenu = (t: NativeText, mac: boolean): MenuItem => ({
  label: t('native.role.view'),
  items: [
    ...standardItems(t, 'reload', 'forceReload', 'toggleDevTools', '-', 'resetZoom', 'zoomIn'),
    // Elsewhere the usual key is Ctrl and Plus, which takes Shift on most keyboards; this is the same key without it.
    ...(mac
      ? []
      : [{ role: 'zoomIn', label: t(textOf.zoomIn), accelerator: 'CommandOrControl+=', visible: false } as const]),
    ...standardItems(t, 'zoomOut', '-', 'togglefullscreen'),
  ],
})

export const windowMenu = (t: NativeText, mac: boolean): MenuItem => ({
  label: t('native.role.window'),
  items: standardItems(t, 'minimize', 'zoom', ...(mac ? (['-', 'front'] as const) : (['close'] as const))),
})
