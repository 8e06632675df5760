import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isInside } from '../../moves/one-home/what-it-lends.ts'
import type { FolderPassResult } from '../disk/carry-out.ts'
import type { FolderCheck } from '../disk/folder-check.ts'
import type { LandingTexts } from '../disk/lent-works.ts'
import type { DiskProcess } from '../disk-process.ts'
import type { CloudFilesEntry, FilesSettings } from '../files-settings.ts'
import type { FilesState } from '../files-state.ts'
import { passStopper, type SyncClient, type SyncFolderRecord, SyncHttpError, type SyncSummary } from '../sync-client.ts'
import { copiedFolders, followPlan, planCopies, type SameFolder } from './copy-plan.ts'
import type { FilesLending, LentFolder, LentNow } from './lending.ts'
import { lentReport, type Repository } from './lent-report.ts'

/** A folder without a copy is counted again after that: it may have become smaller. */
const RECHECK_MS = 6 * 60 * 60_000
/** Of what landed beside the person's own files, so many are shown. */
const MOST_KEPT = 5

const isSame: SameFolder = (one, other) => isInside(one, other) && isInside(other, one)

const foldersOf = (lent: LentNow) => ('off' in lent ? [] : lent.folders)

export interface LentCopiesNeeds {
  readonly lending: FilesLending
  /** The size to which My Cloud's disk grows by itself. */
  readonly cloudGrowsTo: () => number | undefined
  readonly homeDir: string
  readonly hostname: string
  readonly texts: () => LandingTexts
  readonly settings: FilesSettings
  readonly disk: Pick<DiskProcess, 'ask'>
  readonly state: FilesState
  readonly check: (pcPath: string) => Promise<FolderCheck>
  readonly now: () => number
  readonly log: Log
}

/**
 * Keeps a copy of each lent folder at My Cloud, as far as there is room, and brings home what bots did there meanwhile. Each
 * pass begins with this; it answers nothing while nobody can tell what is lent, or where My Cloud keeps no such copies.
 */
export function createLentCopies({ lending, settings, disk, state, check, now, log, ...needs }: LentCopiesNeeds) {
  const counted = new Map<string, FolderCheck & { readonly path: string; readonly at: number }>()
  const repositories = new Map<string, Repository>()

  return async (client: SyncClient, summary: SyncSummary) => {
    const known = summary.lentCopies && (await lentNow())
    if (!known) return undefined
    await count(foldersOf(known))
    // That takes seconds, in which the person can have shared another one.
    const lent = lending.now()?.lent
    if (!lent) return undefined
    const folders = foldersOf(lent)
    const copied = copiedFolders(settings.current().shared, folders, isSame)
    const growsTo = needs.cloudGrowsTo()
    const plan = planCopies({ folders, copied, checks: counted, disk: summary.disk, growsTo })
    const { shared, dropped } = followPlan({ shared: settings.current().shared, folders, plan, isSame, now: now() })
    if (JSON.stringify(shared) !== JSON.stringify(settings.current().shared)) {
      const unregister = [...settings.current().unregister, ...dropped.flatMap(({ id }) => id ?? [])]
      settings.change({ shared, unregister })
    }
    for (const { key, id } of dropped) {
      state.forget(key)
      if (id !== null) await disk.ask('forget', id)
    }
    for (const { id, path } of folders) {
      const found = plan.get(id) === 'copy' ? await disk.ask('repository', path) : undefined
      if (found) repositories.set(id, found)
      else repositories.delete(id)
    }

    return {
      /** Their copies are to go now. */
      hasDropped: dropped.length > 0,
      repositoryOf: ({ lentId = '' }: CloudFilesEntry) => repositories.get(lentId),

      /** Answers what kept a bot's change from landing. */
      async land({ key, lentId }: CloudFilesEntry, origin: string, { id: folderId, staged = 0 }: SyncFolderRecord) {
        const folder = folders.find(({ id }) => id === lentId)
        if ('off' in lent || lent.paused || !folder || staged === 0) return null
        const { homeDir: home, texts } = needs
        const place = { folder, home, protectedPaths: lent.protectedPaths, texts: texts() }
        const { kept, problem } = await disk.ask('land', { origin, folderId, ...place })
        const before = settings.entry(key)?.kept ?? []
        if (kept.length > 0) settings.changeEntry(key, { kept: [...kept.toReversed(), ...before].slice(0, MOST_KEPT) })
        return problem
      },
      /** My Cloud's bots may rely on a copy once nothing here is newer. */
      async tellSynced({ lentId }: CloudFilesEntry, folderId: string, result: FolderPassResult) {
        const isInStep = result.status === 'synced' && !result.unfinished && result.againInMs === undefined
        if (lentId !== undefined && isInStep) await tell('saying the copy is in step', client.synced(folderId))
      },
      async report() {
        const { computerId, shared } = settings.current()
        const lendingId = 'off' in lent ? undefined : lent.lendingId
        const about = { computerId, lendingId, hostname: needs.hostname, folders, plan, shared, repositories }
        await tell('saying what is lent', client.lent(lentReport(about)))
      },
    }
  }

  async function lentNow(): Promise<LentNow | undefined> {
    const known = lending.now()
    if (!known) return undefined
    const { place, lent } = known
    const { lentAt = place } = settings.current()
    if (lentAt !== place || ('off' in lent && lent.never)) shareAlone()
    if (settings.current().lentAt !== place) settings.change({ lentAt: place })
    return !('off' in lent) && (await offer()) ? lentNow() : lent
  }

  /** What was lent before a sign-out is lent under other ids, or not yet. The person goes on sharing it. */
  function shareAlone() {
    const { shared } = settings.current()
    const alone = ({ lentId, lendTried, ...entry }: CloudFilesEntry) => entry
    if (shared.some(({ lentId }) => lentId !== undefined))
      settings.change({ shared: shared.map((entry) => (entry.lentId === undefined ? entry : alone(entry))) })
  }

  /** Bots get to use here as well what the person shares. Each folder is offered once. Answers whether any was. */
  async function offer(): Promise<boolean> {
    const mayBeLent = settings.current().shared.filter(({ lentId, lendTried }) => lentId === undefined && !lendTried)
    for (const { key, pcPath, write = false } of mayBeLent) {
      if (!lending.takesMore()) return false
      await lending.lend(pcPath, { write }).catch((error) => log(`[files] not lent: ${reasonOf(error)}`))
      // The sign-in can have ended meanwhile, and with it the offer.
      if (!lending.takesMore()) return false
      settings.changeEntry(key, { lendTried: true })
    }
    return mayBeLent.length > 0
  }

  /** How much is in each folder that has no copy yet. */
  async function count(folders: readonly LentFolder[]) {
    const copied = copiedFolders(settings.current().shared, folders, isSame)
    for (const { id, path } of folders.filter((folder) => !copied.has(folder.id))) {
      const before = counted.get(id)
      if (before?.path !== path || now() - before.at >= RECHECK_MS)
        counted.set(id, { ...(await check(path)), path, at: now() })
    }
  }

  /** A My Cloud from before there were copies has no such routes. */
  async function tell(what: string, told: Promise<unknown>) {
    try {
      await told
    } catch (error) {
      if (passStopper(error)) throw error
      if (!(error instanceof SyncHttpError) || error.status !== 404) log(`[files] ${what}: ${reasonOf(error)}`)
    }
  }
}
