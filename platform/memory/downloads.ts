import { writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { SavePick } from '../desk.ts'
import { createEmitter } from '../emitter.ts'
import type { Page } from '../pages.ts'
import type { Download } from '../profiles.ts'

type End = Awaited<Download['ended']>

/** One session's downloads: each is offered to the app, then really written where the app says. */
export function createDownloads({ open, pickSavePath }: DownloadNeeds) {
  const events = createEmitter<{ offered: Download }>()

  return {
    onDownload: (run: (download: Download) => void) => events.on('offered', run),

    async start(url: string, page: Page | undefined): Promise<void> {
      const { urls, response } = await follow(url, page)
      const progress = createEmitter<{ got: { received: number; total: number } }>()
      const ended = Promise.withResolvers<End>()
      const end = (state: End['state'], path = '') => ended.resolve({ state, path })
      const wanted: { path?: string; otherwise?: string | undefined; proposal?: string; cancelled?: boolean } = {}
      const named = /filename="?([^";]+)/.exec(response?.headers.get('content-disposition') ?? '')?.[1]

      events.emit('offered', {
        page,
        urls,
        type: response?.headers.get('content-type')?.replace(/;.*/, '') ?? '',
        name: named ?? (basename(new URL(urls.at(-1) ?? url).pathname) || 'download'),
        lastPress: 0,
        saveTo(path, otherwise) {
          Object.assign(wanted, { path, otherwise })
        },
        proposeTo(path) {
          wanted.proposal = path
        },
        cancel() {
          wanted.cancelled = true
          end('cancelled')
        },
        onProgress: (run) => progress.on('got', run),
        ended: ended.promise,
      })

      const { proposal } = wanted
      const path =
        wanted.path ??
        (proposal && (await pickSavePath({ title: 'Save', name: basename(proposal), startIn: dirname(proposal) })))
      if (!path || wanted.cancelled) return end('cancelled')
      if (!response) return end('interrupted', path)

      const bytes = new Uint8Array(await response.arrayBuffer())
      progress.emit('got', { received: bytes.length, total: bytes.length })
      if (wanted.cancelled) return
      const put = (to: string) => writeFile(to, bytes).then(() => end('completed', to))
      await put(path)
        .catch((error) => (wanted.otherwise ? put(wanted.otherwise) : Promise.reject(error)))
        .catch(({ code }) => end(code === 'ENOSPC' ? 'no-room' : 'interrupted', path))
    },
  }

  async function follow(url: string, page: Page | undefined) {
    const urls = [url.replace(/#.*/s, '')]
    for (;;) {
      const at = urls.at(-1) ?? url
      const response = await open(at, page).catch(() => undefined)
      const next = response?.headers.get('location')
      if (!next) return { urls, response }
      urls.push(new URL(next, at).href)
    }
  }
}

interface DownloadNeeds {
  /** One request, no redirect followed. */
  readonly open: (url: string, page: Page | undefined) => Promise<Response>
  readonly pickSavePath: (options: SavePick) => Promise<string | undefined>
}
