import type { Download } from '../../../platform/profiles.ts'

/** The types that may be handed to their usual app, each with the ending that its copy gets. */
const OPENABLE: ReadonlyMap<string, string> = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/bmp', '.bmp'],
  ['image/avif', '.avif'],
  ['video/mp4', '.mp4'],
  ['video/webm', '.webm'],
  ['video/quicktime', '.mov'],
  ['video/x-m4v', '.m4v'],
  ['audio/mpeg', '.mp3'],
  ['audio/mp4', '.m4a'],
  ['audio/x-m4a', '.m4a'],
  ['audio/aac', '.aac'],
  ['audio/wav', '.wav'],
  ['audio/x-wav', '.wav'],
  ['audio/wave', '.wav'],
  ['audio/ogg', '.ogg'],
  ['audio/opus', '.opus'],
  ['audio/flac', '.flac'],
  ['audio/x-flac', '.flac'],
])
const MEDIA_ENDING = /\.(png|jpe?g|gif|webp|bmp|avif|mp4|webm|mov|m4v|mp3|m4a|aac|wav|og[ga]|opus|flac)$/i
const PAGE_ENDING = /\.(html?|php|aspx?|jsp)$/i
const ANY_ENDING = /\.[a-z0-9]{1,8}$/i
/** What people attach to a chat, and the files in its messages. */
const CHAT_FILE = /^\/api\/(attachments\/[^/]+|threads\/[^/]+\/messages\/[^/]+\/file)$/
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i

/**
 * The ending for a type that may be opened; undefined for any other. A file that a page made itself comes without a
 * type, but the engine has given its name the right ending.
 */
export const openableEnding = ({ type, name }: Pick<Download, 'type' | 'name'>) =>
  type ? OPENABLE.get((type.split(';')[0] ?? '').trim().toLowerCase()) : MEDIA_ENDING.exec(name)?.[0].toLowerCase()

/** Whether a page can download this: a file's own path, for one, it can't. */
export const downloadableUrl = (url: string) =>
  ['http:', 'https:', 'blob:', 'data:'].includes(URL.parse(url)?.protocol ?? '')

/** Whether a link leads to a file rather than a page. */
export function fileLink(url: string): boolean {
  const link = URL.parse(url)
  if (!link || !/^https?:$/.test(link.protocol)) return false
  if (CHAT_FILE.test(link.pathname)) return true
  const path = decoded(link.pathname)
  return ANY_ENDING.test(path) && !PAGE_ENDING.test(path)
}

/** Whether a link leads to a picture, a video or a sound. */
export function mediaLink(url: string): boolean {
  const link = URL.parse(url)
  if (!link || !fileLink(url)) return false
  // A player in a chat says so of its file, which has no ending.
  const played = link.pathname.endsWith('/file') && link.searchParams.has('media')
  return played || MEDIA_ENDING.test(decoded(link.pathname))
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return ''
  }
}

/** A name that is safe to write and to open, with the ending of what the file really is. */
export function mediaCopyName(suggested: string, ending: string): string {
  const name = suggested.split(/[\\/]/).at(-1) ?? ''
  const stem = name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
    .replace(/[\u0000-\u001f\u007f<>:"|?*]/g, '')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .replace(ANY_ENDING, '')
    .slice(0, 80)
  return `${DEVICE.test(stem) ? '_' : ''}${stem || 'media'}${ending}`
}

/** The name to propose for a download: some servers leave out the ending. */
export function savedName(download: Pick<Download, 'name' | 'type'>): string {
  const name = download.name || 'download'
  return ANY_ENDING.test(name) ? name : name + (openableEnding(download) ?? '')
}
