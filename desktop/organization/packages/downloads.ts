import { type Clock, isWithin } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { type Catalog, NEWEST_FORMAT, packageRoute, type Release, sha256 } from './forms.ts'
import type { LibraryFiles } from './library-files.ts'
import { createRetries } from './retries.ts'

const MOST_BYTES = 64 * 2 ** 20
const RETRY_MAX_MS = 3_600_000
/** Where the portal has too much to do, and doesn't say for how long. */
const PAUSE_MS = 600_000

/** Asks the organization's portal in the name of this computer's sign-in. */
export type FetchBytes = (
  route: string,
  maxBytes: number,
  options: { readonly generation: number | undefined; readonly body?: object },
) => Promise<Uint8Array>

/** Brings the packages of a catalog to this disk. Only the very bytes that it names are ever kept. */
export function createDownloads({
  files,
  fetchBytes,
  clock,
  log,
}: {
  files: LibraryFiles
  fetchBytes: FetchBytes
  clock: Clock
  log: Log
}) {
  const retries = createRetries(clock, RETRY_MAX_MS)
  let pause: { readonly at: number; readonly forMs: number } | undefined

  async function download(release: Release, generation: number, signal: AbortSignal): Promise<void> {
    const bytes = await fetchBytes(packageRoute(release), release.sizeBytes, { generation })
    if (sha256(bytes) !== release.sha256) throw new Error('other bytes than the catalog names')
    if (!signal.aborted) files.write(release, bytes)
  }

  return {
    /** Those that are missing. `byEveryByte`: what is there is checked whole, and not by its size alone. */
    async bring(
      catalog: Catalog,
      { generation, signal, byEveryByte }: { generation: number; signal: AbortSignal; byEveryByte: boolean },
    ): Promise<void> {
      for (const release of wanted(catalog)) {
        if (signal.aborted) return
        const { sha256: digest } = release
        if (await files.has(release, { byEveryByte })) {
          retries.worked(digest)
          continue
        }
        if (!retries.isDue(digest)) continue
        if (signal.aborted || (pause && isWithin(pause.forMs, pause.at, clock.now()))) return
        try {
          await download(release, generation, signal)
          retries.worked(digest)
        } catch (error) {
          if (signal.aborted) return
          const { status, retryAfter } = Object(error)
          if (status === 429) {
            const forMs = retryAfter === undefined ? PAUSE_MS : Math.min(retryAfter * 1000, RETRY_MAX_MS)
            pause = { at: clock.now(), forMs }
            return
          }
          retries.failed(digest)
          log(
            `organization library: a package download failed${inBrackets(status)}; it stays unavailable until a later retry`,
          )
        }
      }
    },
    forget() {
      retries.forget()
      pause = undefined
    },
  }
}

/** What the server can use, as long as there is room for it. */
function wanted({ packages }: Catalog): readonly Release[] {
  let total = 0
  return packages.flatMap(({ mode, release }) => {
    if (mode === 'off' || !release || release.formatVersion > NEWEST_FORMAT) return []
    if (total + release.sizeBytes > MOST_BYTES) return []
    total += release.sizeBytes
    return release
  })
}

export const inBrackets = (status: unknown) => (typeof status === 'number' ? ` (${status})` : '')
