import type { Clipboard } from '../../../platform/desk.ts'

export const CLIPBOARD_TEXT_MAX_CHARS = 10_000_000

/** Copies a page's text for the person, unchanged. Answers whether it is there now. */
export async function writeClipboardText(clipboard: Pick<Clipboard, 'writeText'>, text: unknown): Promise<boolean> {
  if (typeof text !== 'string' || !text.trim() || text.length > CLIPBOARD_TEXT_MAX_CHARS) return false
  return clipboard.writeText(text).then(
    () => true,
    () => false,
  )
}
