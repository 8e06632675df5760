import { randomUUID } from 'node:crypto'
import { renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Desk } from '../../../platform/desk.ts'
import type { Download, Profile } from '../../../platform/profiles.ts'
import { collisionFreeDownloadPath, fittingName } from './free-names.ts'

/** Milliseconds within which one window of the file manager shows all that has come. */
const TOGETHER_MS = 5_000

/**
 * Saves what pages download without a question, beside whatever lies there. The file manager shows the first that is whole
 * after the person pressed something on a page.
 */
export function installDownloads({
  profile,
  folder,
  home,
  reveal,
  isTakenCareOf,
  tellLost,
  now = () => performance.now(),
}: {
  readonly profile: Profile
  readonly folder: () => string
  /** Where they go while that one's disk is away. */
  readonly home: string
  readonly reveal: Desk['reveal']
  /** Somebody else saves this one, such as the menu it was chosen from. */
  readonly isTakenCareOf: (download: Download) => boolean
  /** Whatever saves it: nothing else says that a file doesn't come. */
  readonly tellLost: (name: string, why: 'no-room' | 'interrupted') => Promise<unknown>
  readonly now?: () => number
}) {
  let shownAt = Number.NEGATIVE_INFINITY
  /** A page that saves by itself would have the file manager take the keyboard from whatever the person does. */
  let shownFor: number | undefined
  let toldFor: number | undefined
  return profile.onDownload((download) => {
    void download.ended.then(({ state }) => {
      if ((state !== 'no-room' && state !== 'interrupted') || download.lastPress === toldFor) return
      toldFor = download.lastPress
      tellLost(download.name, state).catch(() => {})
    })
    if (isTakenCareOf(download)) return
    // It gets its name once it is whole: until then, another file may take any.
    const part = `.${randomUUID()}.part`
    download.saveTo(join(folder(), part), join(home, part))
    void download.ended.then(({ state, path }) => {
      if (state !== 'completed') return
      const name = fittingName(dirname(path), download.name)
      const file = renamed(path, collisionFreeDownloadPath(dirname(path), name))
      if (now() - shownAt < TOGETHER_MS || download.lastPress === shownFor) return
      shownAt = now()
      shownFor = download.lastPress
      reveal(file)
    })
  })
}

/** Where the file is now: some disks refuse a name that others take, and then it keeps its first one. */
function renamed(from: string, to: string): string {
  try {
    renameSync(from, to)
    return to
  } catch {
    return from
  }
}
