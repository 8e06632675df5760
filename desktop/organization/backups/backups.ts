import * as v from 'valibot'
import { type Clock, dayClock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import type { Hand } from '../../ground/one-user.ts'
import { type Fetch, readJson } from '../../ground/requests.ts'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import type { WhereBotsLive } from '../../moves/bot-moves/where-bots-live.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import type { PortalClient } from '../portal/portal-client.ts'
import type { PortalState } from '../portal/portal-state.ts'
import type { AskPage } from './ask-page.ts'
import { BACKUPS, backUp } from './back-up.ts'
import { isId } from './forms.ts'
import { createHold, type Hold } from './hold.ts'
import { prepareRestore } from './prepare-restore.ts'
import { createPrivateFolders } from './private-folder.ts'
import { BackupRefusal, refusal, toldRefusal } from './refusals.ts'
import type { ScheduleFile } from './saved-schedule.ts'
import { createSchedule, type ScheduleState, type Scope } from './schedule.ts'
import { scopeOf } from './scope.ts'
import { createStorage } from './storage.ts'
import { type Progress, runTransfer, type Transfer } from './transfer.ts'

const LOCAL = '/api/workspace-backup'
const STATUS_MS = 10_000
/** Packing and opening take as long as they must: a transfer ends by its own time. */
const NO_SILENCE_MS = 24 * 3_600_000
const status = v.object({ busy: v.boolean(), pendingRestore: v.boolean() })

/** Why what is on this computer now is no workspace to back up, or to replace. */
export type Away = { readonly why: 'workspace' } | { readonly why: 'home'; readonly place: string }

/** How backups stand, as this computer's page sees it. */
interface BackupsState {
  readonly busy: boolean
  readonly kind?: 'backup' | 'restore'
  readonly progress?: Progress
  readonly lastBackupAt?: number
  /** The next start of the app puts a backup in place. */
  readonly pendingRestore?: boolean
  readonly message?: string
  readonly away?: Away | undefined
  readonly schedule?: ScheduleState
}

/** What an operation began with. */
interface Begun {
  readonly server: object
  readonly generation: number
  readonly deviceId: string
}

interface Needs {
  readonly client: Pick<PortalClient, 'state' | 'connection' | 'generation' | 'requestBackup'>
  /** The process that serves this computer now. */
  readonly server: () => object | undefined
  readonly request: ServerRequest
  readonly away: () => Away | undefined
  /** This computer is on screen, and the app goes on. */
  readonly isHere: () => boolean
  /** The server keeps one backup at a time, and bots come home by one, too. */
  readonly archive: Hand
  /** Some may have left since a backup was made, or have come back. */
  readonly whereBotsLive: Pick<WhereBotsLive, 'note' | 'forget'>
  readonly askPage: AskPage
  readonly file: ScheduleFile
  /** For backups on their way. */
  readonly folder: string
  readonly dataDir: string
  readonly appVersion: string
  readonly fetch: Fetch
  readonly onState: (state: BackupsState) => void
  readonly freeBytes?: (path: string) => Promise<number>
  readonly clock?: Clock
}

/** Backups of this computer's workspace in the organization's storage, and the way back from there. */
export function createBackups(needs: Needs) {
  const { client, server, request, away, isHere, archive, whereBotsLive, dataDir, appVersion, clock = dayClock } = needs
  const lendFolder = createPrivateFolders(needs.folder)
  const storage = createStorage({ fetch: needs.fetch, now: clock.now })
  const hold = createHold<Begun>(clock)
  let state: BackupsState = { busy: false }
  /** Another one after each choice about daily backups, and whatever ends them. */
  let choice = 0
  let ended: Promise<unknown> = Promise.resolve()

  const whole = (): BackupsState => ({ ...state, away: away(), schedule: schedule.state() })
  function publish(next: BackupsState) {
    state = next
    needs.onState(whole())
  }

  function begin(): Begun | undefined {
    const [now, connection] = [server(), client.connection()]
    if (!now || !connection || !client.state().cloudBackups) return undefined
    return { server: now, generation: client.generation(), deviceId: connection.deviceId }
  }
  /** Whether everything is still as it was then. */
  const holds = (begun: Begun) =>
    server() === begun.server &&
    client.generation() === begun.generation &&
    client.connection()?.deviceId === begun.deviceId

  /** The organization keeps backups of this computer at this moment, by its own word. */
  function isOffered() {
    const { status, cloudBackups } = client.state()
    return status === 'connected' && cloudBackups === true && (client.connection()?.expiresAt ?? 0) > clock.now()
  }
  const scope = () => (isHere() && server() && !away() && isOffered() ? scopeOf(client, dataDir) : undefined)
  const isStill = (one: Scope) => {
    const now = scope()
    return now?.key === one.key && now.generation === one.generation
  }

  function needWorkspace() {
    const now = away()
    if (now?.why === 'workspace') throw refusal('otherWorkspace')
    if (now)
      throw new BackupRefusal(
        'workspace_busy',
        `Your bots live in ${now.place}. This computer is backed up and restored once they are home again.`,
      )
  }

  async function askStatus() {
    const now = server()
    const answer = await request(`${LOCAL}/status`, { wholeMs: STATUS_MS }).catch(() => undefined)
    const read = answer?.ok ? await readJson(answer) : undefined
    if (!isRecord(read) || !v.is(status, read.json) || server() !== now) throw refusal('noStatus')
    return read.json
  }

  /** One backup, or one way back up to the preview. */
  async function transfer<Result>(
    kind: 'backup' | 'restore',
    work: (transfer: Transfer) => Promise<Result>,
    done: (result: Result, begun: Begun) => void,
    daily?: AbortSignal,
  ): Promise<Result> {
    if (!isHere() || !hold.leaves(daily ? 'daily backup' : 'transfer')) throw refusal('busy')
    needWorkspace()
    const begun = begin()
    if (!begun) throw refusal('notOffered')
    if (!archive.take()) throw refusal('busy')
    const stop = new AbortController()
    const end = () => stop.abort()
    daily?.addEventListener('abort', end, { once: true })
    hold.set({ by: 'transfer', stop })
    publish({ busy: true, kind })
    const over = Promise.withResolvers<void>()
    ended = over.promise
    try {
      const { busy, pendingRestore } = await askStatus()
      if (pendingRestore) publish({ busy: true, kind, pendingRestore })
      if (busy || pendingRestore) throw refusal(pendingRestore ? 'pendingRestore' : 'busy')
      const result = await runTransfer(
        {
          ...{ lendFolder, storage, stop, dataDir, clock, freeBytes: needs.freeBytes },
          request: (route, init) => request(route, { silenceMs: NO_SILENCE_MS, ...init }),
          portal: (route, asked) => client.requestBackup(route, { ...asked, generation: begun.generation }),
          holds: () => holds(begun),
          onProgress: (progress) => publish({ busy: true, kind, progress }),
        },
        work,
      )
      stop.signal.throwIfAborted()
      if (!holds(begun)) throw refusal('changed')
      hold.set({ by: 'nobody' })
      done(result, begun)
      return result
    } catch (error) {
      const told = toldRefusal(error, stop.signal)
      hold.set({ by: 'nobody' })
      publish({ busy: false, ...(state.pendingRestore && { pendingRestore: true }), message: told.message })
      throw told
    } finally {
      daily?.removeEventListener('abort', end)
      // What waits to be put in place keeps it until then.
      if (!state.pendingRestore) archive.letGo()
      over.resolve()
    }
  }

  /** `pages` answers what this computer's page keeps by itself. */
  const create = (pages: (signal: AbortSignal) => unknown, daily?: AbortSignal) =>
    transfer(
      'backup',
      async (steps) => backUp(steps, { clientState: await pages(steps.signal), appVersion }),
      () => publish({ busy: false, lastBackupAt: clock.now() }),
      daily,
    )

  async function backUpDaily(signal: AbortSignal, found: Scope) {
    const isFree = () => hold.leaves('daily backup') && isStill(found)
    if (!isFree()) throw refusal('busy')
    const { busy, pendingRestore } = await askStatus()
    if (busy || pendingRestore) throw refusal('busy')
    const now = server()
    const pages = await needs.askPage(signal, () => isStill(found) && server() === now)
    signal.throwIfAborted()
    if (!isFree() || server() !== now) throw refusal('busy')
    return create(() => pages, signal)
  }

  const schedule = createSchedule({
    file: needs.file,
    scope,
    run: backUpDaily,
    onState: () => needs.onState(whole()),
    clock,
  })

  function stop() {
    const now = hold.now()
    if (now.by === 'transfer') now.stop.abort()
  }
  /** Ends what is under way, or leaves a preview as it is. */
  function cancel() {
    stop()
    if (hold.now().by === 'preview') hold.set({ by: 'nobody' })
  }
  /** Nothing of it goes on in the name of somebody who isn't signed in any more. */
  function drop() {
    choice += 1
    cancel()
  }

  return {
    schedule,
    /** Nobody should end the app now. */
    isBusy: () => ['transfer', 'replacement'].includes(hold.now().by),
    state: async (): Promise<BackupsState> => {
      const { pendingRestore } = await askStatus()
      return { ...whole(), pendingRestore }
    },
    list: () => client.requestBackup(BACKUPS),
    create: (input: unknown) => create((signal) => Object(input).clientState ?? needs.askPage(signal, () => true)),
    /** Brings one back and says what is in it. Nothing is replaced by that. */
    preview: (input: unknown) =>
      transfer(
        'restore',
        (steps) => prepareRestore(steps, input),
        ({ id }, begun) => {
          hold.set({ by: 'preview', id, begun, at: clock.now() })
          publish({ busy: false })
        },
      ),
    /** Has the next start of the app put it in place of everything here. */
    async restore(input: unknown): Promise<unknown> {
      const { id, confirmation } = isRecord(input) ? input : {}
      const now = hold.now()
      const isPreviewed = now.by === 'preview' && now.id === id && holds(now.begun)
      if (!isPreviewed || confirmation !== 'REPLACE' || !isOffered()) throw refusal('noPreview')
      needWorkspace()
      if (!archive.take()) throw refusal('busy')
      hold.set({ by: 'replacement' })
      let next: Hold<Begun> = now
      try {
        // Bots begin something at any moment: nobody should have to bring the backup here again for that.
        if ((await askStatus()).busy) throw refusal('atWork')
        // Back from before it left, a bot would work here and where its move brings it.
        if (!(await whereBotsLive.note())) throw refusal('onTheWay')
        if (!holds(now.begun) || !isOffered()) throw refusal('noPreview')
        // Whatever the server says to it, this preview has had its turn.
        next = { by: 'nobody' }
        const answer = await request(`${LOCAL}/restore`, { method: 'POST', json: { id, confirmation } })
        const read = answer.ok && (await readJson(answer, 2 ** 22))
        if (!isRecord(read)) throw refusal('notReplaced')
        publish({ busy: false, pendingRestore: true })
        return read.json
      } catch (error) {
        // An answer can be lost on its way. Of a server that is gone, the next start says what it did.
        const isNext = await askStatus().then(
          ({ pendingRestore }) => pendingRestore,
          () => true,
        )
        if (!isNext) whereBotsLive.forget()
        archive.letGo()
        throw error
      } finally {
        hold.set(next)
      }
    },
    async delete(input: unknown): Promise<unknown> {
      const { id, confirmation } = isRecord(input) ? input : {}
      if (!hold.leaves('deletion') || confirmation !== 'DELETE' || !isId(id)) throw refusal('notDeleted')
      return client.requestBackup(`${BACKUPS}/${id}`, { method: 'DELETE' })
    },
    async configureSchedule(input: unknown): Promise<BackupsState> {
      choice += 1
      const own = choice
      if (Object(input).enabled === true) {
        needWorkspace()
        const found = scope()
        if (!found || !hold.leaves('daily backup')) throw refusal('busy')
        const { busy, pendingRestore } = await askStatus()
        const isFree = own === choice && isStill(found) && hold.leaves('daily backup')
        if (busy || pendingRestore || !isFree) throw refusal('busy')
      }
      await schedule.configure(input)
      return whole()
    },
    cancel,
    drop,
    /** It may have started again without the app: what waited for that is in place. */
    serverReady() {
      if (!state.pendingRestore) return
      archive.letGo()
      publish({ busy: false })
    },
    organizationChanged({ status, cloudBackups }: PortalState) {
      if (status === ORGANIZATION_ENDED) stop()
      const isLost = status === 'signed-out' || status === 'reauth-required'
      const isOver = status === 'connected' && !cloudBackups
      if (isLost || isOver) {
        drop()
        if (isOver) void schedule.end()
        if (Object.keys(state).length > 1) publish({ busy: hold.now().by === 'transfer' })
      }
      schedule.changed()
    },
    /** Ends what is under way. Settles once nothing of it is left here. */
    async end() {
      stop()
      await ended
    },
  }
}
export type Backups = ReturnType<typeof createBackups>
