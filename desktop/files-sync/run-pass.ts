import { sep } from 'node:path'
import { CloudAsleepError, type CloudPowerGate } from '../cloud/clouds/power-gate.ts'
import type { Log } from '../ground/log.ts'
import type { Fetch } from '../ground/requests.ts'
import { reasonOf } from '../ground/steps.ts'
import type { FolderPassResult } from './disk/carry-out.ts'
import type { LandingTexts } from './disk/lent-works.ts'
import type { DeletesAnswer } from './disk/share-folder.ts'
import type { DiskProcess } from './disk-process.ts'
import type { CloudFilesEntry, FilesSettings } from './files-settings.ts'
import type { FilesState } from './files-state.ts'
import type { createLentCopies } from './lent-copies/lent-copies.ts'
import type { Some } from './passes.ts'
import { createSyncClient, passStopper, SyncAuthError, SyncHttpError } from './sync-client.ts'

interface Needs {
  readonly disk: Pick<DiskProcess, 'ask'>
  readonly settings: FilesSettings
  readonly cloudOrigin: () => string | undefined
  readonly power: Pick<CloudPowerGate, 'asleep'>
  readonly hostname: string
  readonly now: () => number
  readonly log: Log
  readonly fetch: Fetch
  readonly state: FilesState
  readonly outputsDir: string
  readonly texts: () => Pick<LandingTexts, 'diskFull'>
  readonly followLending: ReturnType<typeof createLentCopies>
  /** Whether a folder has more to do than there was time for, or a file that can only be read in a moment. */
  readonly again: (folderId: string, result: Pick<FolderPassResult, 'unfinished' | 'againInMs'>) => void
  readonly over: AbortSignal
}

/** One pass over all shared folders and all bots' work, or over some of them. What it met shows in the state. */
export function createRunPass(needs: Needs) {
  const { disk, settings, cloudOrigin, power, state, now, log, over } = needs
  let logged = ''

  return async (only: Some): Promise<void> => {
    if (over.aborted) return
    const origin = cloudOrigin()
    if (!origin) return state.publish({ phase: 'unavailable', disk: null })
    if (power.asleep()) return state.publish({ phase: 'asleep' })
    state.publish({ phase: 'syncing' })
    try {
      await pass(origin, only)
    } catch (error) {
      if (over.aborted) return
      if (error instanceof SyncAuthError) return state.publish({ phase: 'signed-out' })
      if (error instanceof CloudAsleepError) return state.publish({ phase: 'asleep' })
      const why = reasonOf(error)
      // It can go on for days.
      if (!passStopper(error) && why !== logged) log(`[files] pass stopped: ${why}`)
      logged = why
      state.publish({ phase: 'offline' })
    }
  }

  async function pass(origin: string, only: Some) {
    const client = createSyncClient({ origin, fetch: needs.fetch })
    if (settings.current().origin !== origin) await beginAnew(origin)
    await removeDropped()
    const summary = await client.summary()
    const lent = await needs.followLending(client, summary)
    if (lent?.hasDropped) await removeDropped()
    for (const { key } of settings.current().shared) await share(key)
    const outputs = settings.current().outputs.enabled ? await fetchOutputs() : { folders: 0, problem: null }
    await lent?.report()
    const { totalBytes, freeBytes, syncedBytes: sharedBytes } = summary.disk
    const usedBytes = totalBytes - freeBytes
    state.publish({
      phase: 'idle',
      lastSyncedAt: now(),
      disk: { totalBytes, freeBytes, usedBytes, sharedBytes, warn: usedBytes >= totalBytes * 0.8 },
      outputs,
    })

    /** Nothing that is known of another Cloud counts for this one. */
    async function beginAnew(origin: string) {
      await disk.ask('reset')
      state.forgetAll()
      const shared = settings.current().shared.map((entry) => ({ ...entry, id: null, deletes: null }))
      settings.change({ origin, unregister: [], shared })
    }

    /** One that My Cloud refuses keeps no folder back. */
    async function removeDropped() {
      for (const id of settings.current().unregister) {
        try {
          await client.unregister(id, false)
        } catch (error) {
          if (passStopper(error)) throw error
          if (!hasStatus(error, 404)) {
            log(`[files] a copy could not be removed from My Cloud: ${reasonOf(error)}`)
            continue
          }
        }
        settings.change({ unregister: settings.current().unregister.filter((other) => other !== id) })
      }
    }

    async function share(key: string) {
      const before = settings.entry(key)
      if (!before || (only && before.id !== null && !only.has(before.id))) return
      try {
        const listed = summary.folders.find(({ id }) => id === before.id)
        const folder = listed ?? (await register(before))
        const folderId = folder.id
        const entry = settings.entry(key)
        if (!entry) return
        // It makes its own copy of a repository first.
        if (folder.cloning) return state.setResult(key, { status: 'copying' })
        const unlanded = (await lent?.land(entry, origin, folder)) ?? null
        const result = await disk.ask('share', {
          ...{ origin, folderId, local: entry.pcPath, answer: answerOf(entry), asksFirst: entry.asksFirst === true },
        })
        if (!settings.entry(key)) return
        const isStopped = result.status === 'synced' && unlanded !== null
        const problem = result.problem ?? unlanded
        state.setResult(key, { ...result, problem, ...(isStopped && { status: 'problem' }) })
        // The person's word counts once, for a folder that was there.
        if (result.status !== 'missing') {
          if (entry.deletes) settings.changeEntry(key, { deletes: null })
          if (entry.asksFirst && result.pendingDeletes === 0) settings.changeEntry(key, { asksFirst: false })
        }
        needs.again(folderId, result)
        await lent?.tellSynced(entry, folderId, result)
      } catch (error) {
        if (passStopper(error) || over.aborted) throw error
        if (hasStatus(error, 410)) settings.changeEntry(key, { id: null })
        state.setResult(key, { status: 'problem', problem: reasonOf(error) })
      }
    }

    async function register(entry: CloudFilesEntry) {
      const { key, id: former, pcPath, name, lentId } = entry
      const { computerId } = settings.current()
      const git = lent?.repositoryOf(entry)
      const copied = lentId !== undefined && { lent: true, ...(git && { git }) }
      const about = { computerId, computerName: needs.hostname, pcPath, name, ...copied }
      const registered = await registerAlone(key, about)
      if (former !== null && former !== registered.id) await disk.ask('forget', former)
      const { unregister } = settings.current()
      if (settings.entry(key)) {
        // It is the copy that was to go.
        settings.change({ unregister: unregister.filter((id) => id !== registered.id) })
        settings.changeEntry(key, { id: registered.id })
      } else {
        settings.change({ unregister: [...unregister, registered.id] })
      }
      return registered
    }

    /**
     * My Cloud knows a folder by its path. Where one lay before it was moved, there can be another by now, and neither may
     * get into the other's copy: another spelling of the path tells them apart.
     */
    async function registerAlone(key: string, about: { readonly pcPath: string }) {
      const others = settings.current().shared.filter((other) => other.key !== key)
      for (let tries = 0, { pcPath } = about; tries <= others.length; tries += 1, pcPath += `${sep}.`) {
        const registered = await client.register({ ...about, pcPath })
        if (!others.some(({ id }) => id === registered.id)) return registered
      }
      throw new Error('My Cloud takes this folder for another one that is shared.')
    }

    async function fetchOutputs() {
      const folders = summary.folders.filter(({ kind }) => kind === 'bot')
      const outputs = { folders: 0, problem: null as string | null }
      if (!folders.length) return outputs
      try {
        const { since } = settings.current().outputs
        const placed = await disk.ask('place', { origin, folders, since, outputs: needs.outputsDir })
        outputs.folders = placed.length
        for (const { id: folderId, local } of placed) {
          if (only && !only.has(folderId)) continue
          try {
            const result = await disk.ask('fetch', { origin, folderId, local })
            outputs.problem ??= result.problem ?? (result.waitingBytes > 0 ? needs.texts().diskFull : null)
            needs.again(folderId, result)
          } catch (error) {
            if (passStopper(error)) throw error
            if (!hasStatus(error, 410)) outputs.problem = reasonOf(error)
          }
        }
      } catch (error) {
        if (passStopper(error)) throw error
        outputs.problem = reasonOf(error)
      }
      return outputs
    }
  }
}

const hasStatus = (error: unknown, status: number) => error instanceof SyncHttpError && error.status === status

function answerOf({ deletes, deletesShown = 0 }: CloudFilesEntry): DeletesAnswer | undefined {
  return deletes === 'remove' ? { remove: deletesShown } : (deletes ?? undefined)
}
