import type { Clipboard, MenuItem } from '../../../platform/desk.ts'
import type { ContextMenu, Page } from '../../../platform/pages.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'

const FILES = ['public.file-url', 'NSFilenamesPboardType', 'text/uri-list']

/**
 * The Paste item of a page's context menu. A page that says it can't paste may still take files or a picture: its own
 * engine reads them then, and the app never touches what they hold.
 */
export async function pasteMenuItem(
  { editable, can }: Pick<ContextMenu, 'editable' | 'can'>,
  clipboard: Pick<Clipboard, 'formats'>,
  page: Pick<Page, 'edit'>,
  t: NativeText = englishText.t,
): Promise<MenuItem> {
  const label = t('native.role.paste')
  if (editable && !can.paste && (await holdsAttachment(clipboard)))
    return { label, enabled: true, click: () => page.edit('paste') }
  return { label, role: 'paste', enabled: editable && can.paste }
}

async function holdsAttachment(clipboard: Pick<Clipboard, 'formats'>): Promise<boolean> {
  try {
    const formats = await clipboard.formats()
    return formats.some((format) => FILES.includes(format) || format.startsWith('image/'))
  } catch {
    return false
  }
}
