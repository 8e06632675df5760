import { statfs } from 'node:fs/promises'
import { join } from 'node:path'
import type { Clock } from '../../ground/clock.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { createHere, type Here } from './here.ts'
import type { LendFolder } from './private-folder.ts'
import { refusal } from './refusals.ts'
import type { Storage } from './storage.ts'

/** The longest for each part of it. A large workspace takes as many parts as it needs, and a line that is dead ends here. */
const PART_MS = 2 * 3_600_000
const REPORTS_MS = 250
/** Kept free beside all that a transfer needs. */
const MARGIN_BYTES = 64 * 2 ** 20

export interface Progress {
  readonly phase:
    | 'exporting'
    | 'reading'
    | 'uploading'
    | 'completing'
    | 'downloading'
    | 'validating'
    | 'preparing'
    | 'ready'
  readonly bytesTransferred: number
  readonly totalBytes: number
}

export type Portal = (
  route: string,
  request?: { readonly method?: string; readonly body?: object; readonly signal?: AbortSignal },
) => Promise<unknown>

/** What all steps of a backup or a restore have in common. */
export interface Transfer {
  /** For the backup on its way. */
  readonly file: string
  readonly signal: AbortSignal
  readonly here: Here
  readonly portal: Portal
  readonly storage: Storage
  /** Fails once it was called off, or what it began with is no more. Each part has its own time from here on. */
  goOn(): void
  report(phase: Progress['phase'], done?: number, total?: number): void
  /** Fails where there is less room than this. */
  needRoom(bytes: number): Promise<void>
}

interface TransferNeeds {
  readonly lendFolder: LendFolder
  /** Asks this computer's server, for as long as it is the one that the transfer began with. */
  readonly request: ServerRequest
  /** Asks the portal in the name of the sign-in that it began with. */
  readonly portal: Portal
  readonly storage: Storage
  /** Whether all is still as it was when it began. */
  readonly holds: () => boolean
  readonly stop: AbortController
  /** On whose disk the server makes and opens backups. */
  readonly dataDir: string
  readonly onProgress: (progress: Progress) => void
  readonly clock: Clock
  readonly freeBytes?: ((path: string) => Promise<number>) | undefined
}

const freeBytesAt = async (path: string) => {
  const { bavail, bsize } = await statfs(path)
  return bavail * bsize
}

/** Has a transfer done in a private folder, of which nothing is left, however it ends. */
export function runTransfer<Result>(needs: TransferNeeds, work: (transfer: Transfer) => Promise<Result>) {
  const { stop, clock, dataDir, freeBytes = freeBytesAt, lendFolder, holds, onProgress, request } = needs
  const { signal } = stop
  let told: (Progress & { readonly at: number }) | undefined
  let isLate = () => {}

  function goOn() {
    signal.throwIfAborted()
    if (!holds()) throw refusal('changed')
    isLate()
    isLate = clock.after(PART_MS, () => stop.abort())
  }

  function report(phase: Progress['phase'], bytesTransferred = 0, totalBytes = 0) {
    const isMore = told?.phase === phase && bytesTransferred !== totalBytes
    if (isMore && clock.now() - (told?.at ?? 0) < REPORTS_MS) return
    const progress = { phase, bytesTransferred, totalBytes }
    told = { ...progress, at: clock.now() }
    onProgress(progress)
  }

  return lendFolder(async (folder) => {
    async function needRoom(bytes: number) {
      const free = await Promise.all([folder, dataDir].map(freeBytes))
      if (Math.min(...free) < bytes + MARGIN_BYTES) throw refusal('noRoom')
    }
    const file = join(folder, 'workspace.kivbackup')
    try {
      goOn()
      await needRoom(0)
      return await work({ ...needs, here: createHere({ request, signal }), file, signal, goOn, report, needRoom })
    } finally {
      isLate()
    }
  })
}
