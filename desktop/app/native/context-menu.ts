import type { Desk, MenuItem } from '../../../platform/desk.ts'
import type { ContextMenu, Page } from '../../../platform/pages.ts'
import type { Profile } from '../../../platform/profiles.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { pasteMenuItem } from '../menus/paste-item.ts'
import { separator } from '../menus/standard-menus.ts'
import type { MediaDownloads } from './media-downloads.ts'
import { downloadableUrl, fileLink, mediaLink } from './media-files.ts'

const MAX_SUGGESTIONS = 5

interface Needs {
  readonly desk: Pick<Desk, 'clipboard' | 'popUpMenu'>
  /** The session of the window's page. */
  readonly profile: Pick<Profile, 'spellcheck' | 'setSpellcheck'>
  readonly downloads: Pick<MediaDownloads, 'start'>
  /** Whoever is stuck on a page looks here for a step back. */
  readonly wayHome: () => readonly MenuItem[]
  readonly platform?: NodeJS.Platform
  readonly t: NativeText
  readonly log: (line: string) => void
}

/** Answers every right click in the window's page with a menu for that spot. */
export function installContextMenu(window: AppWindow, needs: Needs) {
  const { page } = window
  page.on('context-menu', async (spot) => {
    // A game on the person's own page has a use for many clicks in one place.
    if (spot.refused && !needs.wayHome().length) return
    try {
      const items = await contextMenuItems(spot, page, needs)
      if (!window.alive()) return
      // The menu key asks for it too, and the pointer may be anywhere then.
      const zoom = page.zoom()
      const at = { x: Math.round(spot.x * zoom), y: Math.round(spot.y * zoom) }
      await needs.desk.popUpMenu(items, window, spot.insists ? undefined : at)
    } catch (error) {
      needs.log(`context menu failed: ${(error as Error).message}`)
    }
  })
}

/** The menu is never empty: a right click that does nothing looks broken. */
async function contextMenuItems(spot: ContextMenu, page: Page, needs: Needs): Promise<MenuItem[]> {
  const media = mediaItems(spot, page, needs)
  const hasText = spot.editable || spot.link || spot.misspelled || spot.selection
  const plain = media.length > 0 ? [] : plainItems(spot, page, needs)
  const sections = [
    suggestionItems(spot, page),
    linkItems(spot, page, needs),
    media,
    hasText ? await editItems(spot, page, needs) : plain,
    spellingItems(spot, needs),
    spot.editable && !spot.insists ? [] : needs.wayHome(),
  ]
  return sections.filter(({ length }) => length > 0).flatMap((items, index) => (index ? [separator, ...items] : items))
}

function suggestionItems({ misspelled, suggestions }: ContextMenu, page: Page): MenuItem[] {
  if (!misspelled) return []
  return suggestions
    .slice(0, MAX_SUGGESTIONS)
    .map((word) => ({ label: word, click: () => page.replaceMisspelling(word) }))
}

function linkItems({ link }: ContextMenu, page: Page, needs: Needs): MenuItem[] {
  if (!link) return []
  const { desk, t, log } = needs
  const copy = () => {
    desk.clipboard.writeText(link).catch((error) => log(`link not copied: ${error.message}`))
  }
  const { save, open } = fileItems(link, 'native.context.saveLinkAs', page, needs)
  return [
    { label: t('native.context.copyLink'), click: copy },
    ...(fileLink(link) ? [save] : []),
    ...(mediaLink(link) ? [open] : []),
  ]
}

const saveLabels = new Map([
  ['image', 'native.context.saveImageAs'],
  ['video', 'native.context.saveVideoAs'],
  ['audio', 'native.context.saveAudioAs'],
])

function mediaItems({ media, source, hasPicture, x, y }: ContextMenu, page: Page, needs: Needs): MenuItem[] {
  const label = saveLabels.get(media)
  if (!label) return []
  const copy = { label: needs.t('native.context.copyImage'), click: () => page.copyPictureAt({ x, y }) }
  const { save, open } = fileItems(source, label, page, needs)
  return [...(media === 'image' && hasPicture ? [copy] : []), ...(downloadableUrl(source) ? [save, open] : [])]
}

const fileItems = (url: string, saveLabel: string, page: Page, { downloads, t }: Needs) => ({
  save: { label: t(saveLabel), click: () => void downloads.start(page, url, 'save') },
  open: { label: t('native.context.openInDefaultApp'), click: () => void downloads.start(page, url, 'open') },
})

async function editItems(spot: ContextMenu, page: Page, { desk, t }: Needs): Promise<MenuItem[]> {
  const { can } = spot
  return [
    { role: 'undo', label: t('native.role.undo'), enabled: can.undo },
    { role: 'redo', label: t('native.role.redo'), enabled: can.redo },
    separator,
    { role: 'cut', label: t('native.role.cut'), enabled: can.cut },
    { role: 'copy', label: t('native.role.copy'), enabled: can.copy },
    await pasteMenuItem(spot, desk.clipboard, page, t),
    { role: 'pasteAndMatchStyle', label: t('native.role.pasteAndMatchStyle'), enabled: can.paste },
    separator,
    { role: 'selectAll', label: t('native.role.selectAll'), enabled: can.selectAll },
  ]
}

const plainItems = ({ can }: ContextMenu, page: Page, { t }: Needs): MenuItem[] => [
  { role: 'copy', label: t('native.role.copy'), enabled: can.copy },
  { role: 'selectAll', label: t('native.role.selectAll') },
  separator,
  { label: t('native.role.reload'), click: () => page.reload() },
]

/** macOS has this switch in its own menus. */
function spellingItems({ editable }: ContextMenu, { profile, platform = process.platform, t }: Needs): MenuItem[] {
  if (!editable || (platform !== 'win32' && platform !== 'linux')) return []
  const checked = profile.spellcheck()
  const label = t('native.context.checkSpelling')
  return [{ kind: 'checkbox', label, checked, click: () => profile.setSpellcheck(!checked) }]
}
