import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { StartChild } from '../../platform/children.ts'
import type { CloudPowerGate } from '../cloud/clouds/power-gate.ts'
import { stepAfter } from '../ground/backoff.ts'
import { type Clock, realClock } from '../ground/clock.ts'
import type { Log } from '../ground/log.ts'
import type { Fetch } from '../ground/requests.ts'
import { reasonOf } from '../ground/steps.ts'
import type { FolderPassResult } from './disk/carry-out.ts'
import type { FolderCheck, FolderRefusal } from './disk/folder-check.ts'
import { createDiskProcess } from './disk-process.ts'
import { type CloudFilesEntry, openFilesSettings } from './files-settings.ts'
import { type CloudFilesState, createFilesState } from './files-state.ts'
import type { TrashItem } from './landing.ts'
import { type LentFolder, usableFolder } from './lent-copies/lending.ts'
import { createLentCopies, type LentCopiesNeeds } from './lent-copies/lent-copies.ts'
import { listenToChanges } from './long-poll.ts'
import { createPasses } from './passes.ts'
import { createRunPass } from './run-pass.ts'
import { createSyncClient } from './sync-client.ts'

const FULL_PASS_MS = 5 * 60_000
const JUST_WRITTEN_MS = 1_000
/** One answer that breaks off ends a pass, though My Cloud may be there. */
const AGAIN_MS = [3_000, 15_000, 60_000]

class FolderRefused extends Error {
  readonly refusal: FolderRefusal
  constructor(refusal: FolderRefusal) {
    super(`This folder can't be shared (${refusal}).`)
    this.refusal = refusal
  }
}

interface Needs extends Pick<LentCopiesNeeds, 'lending' | 'cloudGrowsTo' | 'texts'> {
  /** Where what is known of one account's files lies. */
  readonly folder: string
  readonly documentsDir: string
  readonly homeDir: string
  readonly hostname: string
  /** The app's own, which are never shared. */
  readonly ownFolders: () => readonly string[]
  /** My Cloud's address; none while there is no Cloud, or another account is signed in. */
  readonly cloudOrigin: () => string | undefined
  /** With the window's sign-in there. */
  readonly fetch: Fetch
  readonly power: Pick<CloudPowerGate, 'asleep' | 'wait' | 'signal'>
  readonly startChild: StartChild
  /** What runs in the disk's own process. */
  readonly diskProgram: string
  readonly trashItem: TrashItem
  readonly onChange: (state: CloudFilesState) => void
  readonly clock?: Clock
  readonly now?: () => number
  readonly log: Log
}

export type CloudFiles = ReturnType<typeof openCloudFiles>

/** One account's files on this computer: the folders that go up to its Cloud, and the bots' work that comes down. */
export function openCloudFiles({ folder, documentsDir, homeDir, clock = realClock, now = Date.now, ...needs }: Needs) {
  const { ownFolders, cloudOrigin, power, onChange, log } = needs
  const outputsDir = join(documentsDir, 'Zelk')
  const closed = new AbortController()
  const over = closed.signal
  const fetch: Fetch = (url, init) =>
    needs.fetch(url, { ...init, signal: init.signal ? AbortSignal.any([init.signal, over]) : over })
  const settings = openFilesSettings({ path: join(folder, 'settings.json'), now, log })
  const { current } = settings
  const state = createFilesState({ settings: current, outputsDir, onChange })
  const disk = createDiskProcess({
    ...needs,
    stateFile: join(folder, 'state.db'),
    fetch,
    over,
    mayLand(id) {
      const lentId = byId(id)?.lentId
      return lentId !== undefined && usableFolder(needs.lending.now()?.lent, lentId)?.write === true
    },
    // A file that was only just written can't go yet, and My Cloud would be asked for its whole list in vain.
    changed: (id) => void clock.after(JUST_WRITTEN_MS, () => void pass([id])),
    progress(id, result: FolderPassResult) {
      const entry = byId(id)
      if (entry) state.setResult(entry.key, result)
    },
  })
  const looks = new Map<string, { readonly callOff: () => void; readonly count: number }>()
  const followLending = createLentCopies({ ...needs, homeDir, settings, disk, state, check, now })
  const runPass = createRunPass({ ...needs, disk, settings, fetch, state, outputsDir, followLending, again, now, over })
  const pass = createPasses(async (only) => {
    await runPass(only)
    followFailures()
    // Without a folder to watch, nobody needs it until the next pass.
    if (!current().shared.length) disk.rest()
  })
  let nextPass = () => {}
  let nextTry = () => {}
  let failures = 0
  let listenAtOnce = () => {}
  let started = false

  const byId = (idOrKey: unknown) => current().shared.find(({ id, key }) => id === idOrKey || key === idOrKey)
  /** A pass over one folder; over all while My Cloud doesn't know it. */
  const passOf = ({ key }: CloudFilesEntry) => {
    const id = settings.entry(key)?.id
    return pass(id ? [id] : undefined)
  }

  async function check(pcPath: string, self?: string): Promise<FolderCheck> {
    const shared = current().shared.filter(({ key }) => key !== self)
    return disk.ask('check', {
      ...{ pcPath, home: homeDir, own: [...ownFolders(), outputsDir], shared: shared.map((one) => one.pcPath) },
    })
  }
  async function accepted(pcPath: string, self?: string): Promise<FolderCheck> {
    const checked = await check(pcPath, self)
    if (checked.refusal) throw new FolderRefused(checked.refusal)
    return checked
  }
  function add(about: Pick<CloudFilesEntry, 'pcPath' | 'name' | 'lentId' | 'write'>): string {
    const key = randomUUID()
    const entry = { key, id: null, deletes: null, addedAt: now(), ...about }
    settings.change({ shared: [...current().shared, entry] })
    return key
  }

  return {
    state: state.now,
    check: (pcPath: string) => check(pcPath),
    running: () => started && !over.aborted,
    /** Passes run by themselves from now on. */
    start() {
      if (started || over.aborted) return
      started = true
      void pass()
      passLater()
      const client = () => {
        const origin = cloudOrigin()
        return origin === undefined ? undefined : createSyncClient({ origin, fetch })
      }
      const asleep = () => void (cloudOrigin() && state.publish({ phase: 'asleep' }))
      listenAtOnce = listenToChanges({ client, power, pass, asleep, clock, over })
    },
    /** Looks at everything again: this computer slept, or My Cloud is there now. */
    wake() {
      listenAtOnce()
      void pass()
      if (started) passLater()
    },

    async share(pcPath: string): Promise<CloudFilesState> {
      const { pcPath: real, name, files } = await accepted(pcPath)
      state.setResult(add({ pcPath: real, name }), { status: 'copying', files })
      await pass()
      return state.now()
    },
    /** Keeps a copy of a folder that bots use here, so that they have it while this computer is away. */
    async adopt({ id: lentId, path, name, write }: LentFolder): Promise<CloudFilesState> {
      if (!current().shared.some((entry) => entry.lentId === lentId)) add({ pcPath: path, name, lentId, write })
      state.publish()
      await pass()
      return state.now()
    },
    lentOf: (idOrKey: unknown) => byId(idOrKey)?.lentId,
    /** Nothing changes here. My Cloud's copy goes to its trash, however long it is out of reach. */
    async stopSharing(idOrKey: unknown): Promise<CloudFilesState> {
      const entry = byId(idOrKey)
      if (!entry) return state.now()
      const { shared, unregister } = current()
      settings.change({
        shared: shared.filter((other) => other !== entry),
        unregister: entry.id === null ? unregister : [...unregister, entry.id],
      })
      state.forget(entry.key)
      state.publish()
      if (entry.id !== null) disk.ask('forget', entry.id).catch(() => {})
      void pass()
      return state.now()
    },
    /** What the person says of files that are gone here. */
    async answerDeletes(idOrKey: unknown, remove: boolean): Promise<CloudFilesState> {
      const entry = byId(idOrKey)
      if (!entry) return state.now()
      const deletesShown = state.result(entry.key)?.pendingDeletes ?? 0
      settings.changeEntry(entry.key, { deletes: remove ? 'remove' : 'keep', deletesShown })
      await passOf(entry)
      return state.now()
    },
    /** A folder that was moved is found again. */
    async relocate(idOrKey: unknown, pcPath: string): Promise<CloudFilesState> {
      const entry = byId(idOrKey)
      if (!entry) return state.now()
      const { pcPath: real } = await accepted(pcPath, entry.key)
      const lentId = real === entry.pcPath ? undefined : entry.lentId
      // Bots' work that waits in the copy comes to where the folder lies now.
      const alone = lentId !== undefined && { lentId: undefined, lendTried: false }
      settings.changeEntry(entry.key, { pcPath: real, deletes: null, asksFirst: true, ...alone })
      if (lentId !== undefined) await lendInstead(lentId, { pcPath: real, write: entry.write === true })
      await passOf(entry)
      return state.now()
    },
    setOutputs(enabled: boolean): CloudFilesState {
      settings.change({ outputs: { ...current().outputs, enabled } })
      state.publish()
      if (enabled) void pass()
      return state.now()
    },
    /** Where a shared folder lies, or the bots' work. */
    localFolder(target: { readonly folderId: unknown } | 'outputs'): string | undefined {
      if (target !== 'outputs') return byId(target.folderId)?.pcPath
      mkdirSync(outputsDir, { recursive: true })
      return outputsDir
    },
    /** Settles once nothing of it is at work any more: only then may somebody open the same folder. */
    async close() {
      closed.abort(new DOMException('files are closed', 'AbortError'))
      nextPass()
      nextTry()
      for (const { callOff } of looks.values()) callOff()
      await disk.end()
      await pass()
    },
  }

  /** Where that has to wait, the next pass offers the folder, and only what isn't there any more stays lent as well. */
  async function lendInstead(lentId: string, { pcPath, write }: { pcPath: string; write: boolean }) {
    try {
      if (await needs.lending.lend(pcPath, { write })) await needs.lending.unlend(lentId)
    } catch (error) {
      log(`[files] not lent where it lies now: ${reasonOf(error)}`)
    }
  }

  /** Whoever brings a Cloud wakes this. */
  function passLater() {
    nextPass()
    nextPass = () => {}
    if (cloudOrigin() === undefined || over.aborted) return
    nextPass = clock.after(FULL_PASS_MS, () => {
      void pass()
      passLater()
    })
  }

  function followFailures() {
    nextTry()
    failures = state.now().phase === 'offline' ? failures + 1 : 0
    nextTry =
      failures > 0 && started && !over.aborted
        ? clock.after(stepAfter(failures, AGAIN_MS), () => void pass())
        : () => {}
  }

  /** A file that is written to again and again, such as a log, is looked at ever more seldom. */
  function again(folderId: string, { unfinished, againInMs }: Pick<FolderPassResult, 'unfinished' | 'againInMs'>) {
    if (unfinished) void pass([folderId])
    const { callOff, count = 0 } = looks.get(folderId) ?? {}
    callOff?.()
    looks.delete(folderId)
    if (againInMs === undefined) return
    const wait = Math.min(againInMs * 2 ** count, FULL_PASS_MS)
    looks.set(folderId, { callOff: clock.after(wait, () => void pass([folderId])), count: count + 1 })
  }
}
