import type { Desk } from '../../platform/desk.ts'
import type { Download, Profile } from '../../platform/profiles.ts'
import { collisionFreeDownloadPath } from './free-names.ts'

/** Saves what pages download without a question, beside whatever lies there, and shows each file once it is whole. */
export function installDownloads({
  profile,
  folder,
  reveal,
  isTakenCareOf,
}: {
  readonly profile: Profile
  readonly folder: () => string
  readonly reveal: Desk['reveal']
  /** Somebody else saves this one, such as the menu it was chosen from. */
  readonly isTakenCareOf: (download: Download) => boolean
}) {
  /** Nothing lies there before a download is whole. */
  const promised = new Set<string>()

  return profile.onDownload((download) => {
    if (isTakenCareOf(download)) return
    const path = collisionFreeDownloadPath(folder(), download.name, (path) => promised.has(path))
    promised.add(path)
    download.saveTo(path)
    void download.ended.then((end) => {
      promised.delete(path)
      if (end.state === 'completed') reveal(end.path)
    })
  })
}
