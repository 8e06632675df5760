import { lstat, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Desk } from '../../../platform/desk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { fittingName } from './free-names.ts'

export const OPEN_HTML_MAX_BYTES = 2 * 1024 * 1024
const KEPT_MS = 24 * 60 * 60 * 1000
const COPY = 'p-'

interface Needs {
  /** Where the copies lie. */
  readonly dir: string
  readonly open: Desk['openPath']
  readonly t: NativeText
  readonly now?: () => number
}

/** Opens a private copy of a page that this app shows in the person's browser. The page names no path. */
export async function openHtmlCopy(
  source: unknown,
  name: unknown,
  { dir, open, t, now = Date.now }: Needs,
): Promise<true> {
  if (typeof source !== 'string') throw new Error(t('native.html.nothingToOpen'))
  if (Buffer.byteLength(source) > OPEN_HTML_MAX_BYTES) throw new Error(t('native.html.tooLarge'))
  await mkdir(dir, { recursive: true, mode: 0o700 })
  await removeOldCopies(dir, now() - KEPT_MS)
  const file = join(await mkdtemp(join(dir, COPY)), fittingName(dir, htmlCopyName(name)))
  // With the mark, every browser reads it as UTF-8.
  await writeFile(file, `\uFEFF${source}`, { flag: 'wx', mode: 0o600 })
  const problem = await open(file)
  if (problem) throw new Error(problem.slice(0, 300))
  return true
}

async function removeOldCopies(dir: string, before: number) {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
  const copies = entries.filter((entry) => entry.isDirectory() && entry.name.startsWith(COPY))
  await Promise.allSettled(
    copies.map(async ({ name }) => {
      const path = join(dir, name)
      if ((await lstat(path)).mtimeMs < before) await rm(path, { recursive: true })
    }),
  )
}

/** A name that is safe on every system and ends as a page does. */
export function htmlCopyName(name: unknown): string {
  const last = String(name ?? '')
    .split(/[\\/]/)
    .at(-1)
  const plain = (last ?? '').replace(/[\p{Cc}<>:"|?*]/gu, '').replace(/^[.\s]+|[.\s]+$/g, '')
  const stem = plain.replace(/\.html?$/i, '').slice(0, 80) || 'page'
  const isDevice = /^(con|prn|aux|nul|(com|lpt)\d)(\.|$)/i.test(stem)
  return `${isDevice ? '_' : ''}${stem}${/\.htm$/i.test(plain) ? '.htm' : '.html'}`
}
