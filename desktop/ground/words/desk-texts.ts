import type { DeskTexts } from '../../../platform/desk-texts.ts'
import type { NativeText } from './native-text.ts'

/** The words of the desktop layer's own boxes. It fills in `{name}` itself. */
export const deskTexts = (t: NativeText): DeskTexts => ({
  cancel: t('native.common.cancel'),
  choose: t('native.picker.choose'),
  save: t('native.picker.save'),
  name: t('native.picker.name'),
  path: t('native.picker.folder'),
  up: t('native.picker.up'),
  newFolder: t('native.picker.newFolder'),
  create: t('native.picker.create'),
  hiddenFiles: t('native.picker.hiddenFiles'),
  places: t('native.picker.places'),
  home: t('native.picker.home'),
  desktop: t('native.picker.desktop'),
  documents: t('native.picker.documents'),
  downloads: t('native.picker.downloads'),
  computer: t('native.picker.computer'),
  empty: t('native.picker.empty'),
  replace: t('native.picker.replace'),
  replaceTitle: t('native.picker.replaceTitle'),
  replaceDetail: t('native.picker.replaceDetail'),
  noFolder: t('native.picker.noFolder'),
  unreadable: t('native.picker.unreadable'),
  unwritable: t('native.picker.unwritable'),
  uncreated: t('native.picker.uncreated'),
  isFolder: t('native.picker.isFolder'),
})
