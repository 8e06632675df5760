import * as v from 'valibot'
import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { allDone, succeeds } from '../../ground/steps.ts'
import { withoutEnvelope } from '../../this-computer/approval-trusted-mode/results.ts'
import { createDownloads, type FetchBytes, inBrackets } from './downloads.ts'
import {
  CATALOG_MAX_BYTES,
  CATALOG_ROUTE,
  type Catalog,
  isStateMessage,
  type Pointer,
  REPORT_ROUTE,
  readCatalog,
  readInstallState,
  sha256,
} from './forms.ts'
import { createJobs } from './jobs.ts'
import { createLibraryFiles } from './library-files.ts'
import { createReports } from './reports.ts'
import { createRetries } from './retries.ts'

const DAY_MS = 86_400_000
const CATALOG_RETRY_MAX_MS = 1_800_000
/** The server may still answer about an earlier catalog. */
const CATALOGS_KNOWN = 8

/** The sign-in that packages came with. Another one has others. */
const ownerForm = v.object({ portalOrigin: v.string(), organizationId: v.string(), deviceId: v.string() })
type Owner = v.InferOutput<typeof ownerForm>
const isSame = (one: Owner | undefined, other: Owner) =>
  one?.portalOrigin === other.portalOrigin &&
  one.organizationId === other.organizationId &&
  one.deviceId === other.deviceId

const recordForm = v.object({ ...ownerForm.entries, digest: v.string() })
const readRecord = cleaner(recordForm)

/** A catalog in force, by the digest of the bytes that were served. */
interface Applied {
  readonly owner: Owner
  readonly digest: string
  readonly catalog: Catalog
}

interface Synchronized {
  readonly identity: Owner
  /** Whether the portal has packages at all; nothing while that isn't known. */
  readonly capable: boolean | undefined
  readonly pointer: Pointer | undefined
  readonly generation: number
}

/**
 * Keeps what the organization publishes on this computer, as long as it may be here, and has the server install it. Whatever
 * can't be fetched or read leaves the last good state in force.
 */
export function createPackageLibrary({
  folder,
  store,
  fetchBytes,
  relay,
  appVersion,
  clock = dayClock,
  log,
}: {
  /** It is the server's too. */
  folder: string
  /** Says whose the saved catalog is. */
  store: { read(): Promise<unknown>; write(record: object | null): Promise<void> }
  fetchBytes: FetchBytes
  /** Hands the catalog to the server, which confirms it. Null takes it back. */
  relay: (library: object | null) => Promise<unknown>
  appVersion?: string
  clock?: Clock
  log: Log
}) {
  const files = createLibraryFiles(folder)
  const jobs = createJobs<'restore' | 'sync' | 'relay' | 'clear'>(log)
  const downloads = createDownloads({ files, fetchBytes, clock, log })
  const retries = createRetries(clock, CATALOG_RETRY_MAX_MS)
  const reports = createReports({ clock, send: sendReport })
  const tell = (line: string) => log(`organization library: ${line}`)
  /** Ended by whatever takes the packages away: what began before changes nothing any more. */
  let life = new AbortController()
  let isClosed = false
  let applied: Applied | undefined
  /** What this run's server has confirmed, and the digests that it was given. */
  let server = { confirmed: undefined as string | undefined, refused: undefined as string | undefined }
  let given = new Map<string, number>()
  let generation: number | undefined
  let prunedAt = Number.NEGATIVE_INFINITY

  function sendReport({
    libraryVersion,
    digest,
    packages,
  }: {
    libraryVersion: number
    digest: string
    packages: object
  }) {
    const isTold = appVersion !== undefined && /^[A-Za-z0-9][A-Za-z0-9.+-]{0,39}$/.test(appVersion)
    const body = { libraryVersion, digest, ...(isTold && { appVersion }), packages }
    return fetchBytes(REPORT_ROUTE, 16 * 1024, { generation, body })
  }

  function forget() {
    applied = undefined
    given = new Map()
    retries.forget()
    downloads.forget()
    reports.forget()
  }

  /** Hands the catalog in force to the server, unless that has it. */
  async function handOver(signal: AbortSignal): Promise<void> {
    if (!applied || signal.aborted || server.confirmed === applied.digest) return
    const { owner, digest, catalog } = applied
    const told = server
    given.delete(digest)
    given = new Map([...given, [digest, catalog.libraryVersion] as const].slice(-CATALOGS_KNOWN))
    try {
      await relay({
        adminOrigin: owner.portalOrigin,
        organizationId: owner.organizationId,
        organizationName: catalog.organization.name,
        digest,
        catalog: structuredClone(catalog),
      })
      if (!signal.aborted) told.confirmed = digest
    } catch {
      if (told.refused !== digest) tell('the local runtime did not take the catalog; it will be sent again')
      told.refused = digest
    }
  }

  async function prune(catalog: Catalog) {
    prunedAt = clock.now()
    await files.prune(catalog, prunedAt)
  }

  async function restoreNow(owner: Owner, signal: AbortSignal, handed: () => void): Promise<void> {
    const record = readRecord(await store.read().catch(() => undefined))
    if (!record || !isSame(record, owner) || signal.aborted) return
    const bytes = await files.readCatalog()
    if (!bytes) return
    if (sha256(bytes) !== record.digest) return tell('the saved catalog did not match its record; ignoring it')
    const catalog = readCatalog(bytes, owner.organizationId)
    if (!catalog || signal.aborted || applied) return
    applied = { owner, digest: record.digest, catalog }
    const handingOver = handOver(signal)
    handed()
    await handingOver
  }

  async function synchronize({ identity: owner, pointer }: Synchronized, at: number, signal: AbortSignal) {
    if (signal.aborted) return
    if (applied && !isSame(applied.owner, owner)) {
      forget()
      // What another sign-in brought never stays with the server.
      if (server.confirmed) await succeeds(relay(null))
      server.confirmed = undefined
    }
    if (signal.aborted) return
    const isNew = pointer && pointer.digest !== applied?.digest && retries.isDue(pointer.digest)
    const next = isNew ? await fetchCatalog(owner, pointer, at, signal) : undefined
    if (signal.aborted) return
    if (next && next.digest !== applied?.digest) return apply(next, at, signal)

    if (!applied) return
    await downloads.bring(applied.catalog, { generation: at, signal, byEveryByte: false })
    await handOver(signal)
    if (applied && !signal.aborted && !isWithin(DAY_MS, prunedAt, clock.now())) await prune(applied.catalog)
  }

  async function fetchCatalog(owner: Owner, { digest: wanted }: Pointer, at: number, signal: AbortSignal) {
    try {
      const bytes = await fetchBytes(CATALOG_ROUTE, CATALOG_MAX_BYTES, { generation: at })
      if (signal.aborted) return undefined
      const catalog = readCatalog(bytes, owner.organizationId)
      const digest = sha256(bytes)
      // A portal that has just changed it serves the new one already. That counts, and its next word names it.
      if (catalog && digest === wanted) retries.worked(wanted)
      else retries.failed(wanted)
      if (!catalog) tell('the catalog was not usable; keeping the last one')
      return catalog && { owner, digest, catalog, bytes }
    } catch (error) {
      if (signal.aborted) return undefined
      retries.failed(wanted)
      tell(`the catalog could not be fetched${inBrackets(Object(error).status)}; keeping the last one`)
      return undefined
    }
  }

  async function apply({ bytes, ...next }: Applied & { readonly bytes: Uint8Array }, at: number, signal: AbortSignal) {
    await downloads.bring(next.catalog, { generation: at, signal, byEveryByte: true })
    const record = { ...next.owner, libraryVersion: next.catalog.libraryVersion, digest: next.digest }
    for (const [what, save] of [
      ['catalog', async () => files.writeCatalog(bytes)],
      ['catalog record', () => store.write(record)],
    ] as const) {
      if (signal.aborted) return
      if (!(await succeeds(save())) && !signal.aborted)
        tell(`the ${what} could not be saved; it will be fetched again after a restart`)
    }
    if (signal.aborted) return
    applied = next
    await handOver(signal)
    if (!signal.aborted) await prune(next.catalog)
  }

  /** Takes everything back. What the server has installed is its own matter. */
  async function clear(): Promise<void> {
    if (isClosed) return
    life.abort()
    life = new AbortController()
    const wasTold = server.confirmed !== undefined || applied !== undefined
    forget()
    reports.reached(false)
    server.confirmed = undefined
    await jobs.add({
      kind: 'clear',
      isDue: true,
      async run() {
        const all = [wasTold && relay(null), store.write(null), files.clear()]
        if (!(await succeeds(allDone(all)))) tell('some of the saved library could not be removed')
      },
    })
  }

  return {
    /** What is saved of this sign-in. Settles once the server was told, or there is nothing to tell. */
    async restore({ expiresAt, ...grant }: Owner & { readonly expiresAt: number }): Promise<void> {
      if (isClosed || expiresAt <= clock.now()) return
      const { signal } = life
      const handed = Promise.withResolvers<void>()
      // Nothing else of the sign-in is any matter of the packages.
      const owner = v.parse(ownerForm, grant)
      const run = () => restoreNow(owner, signal, handed.resolve)
      await Promise.race([jobs.add({ kind: 'restore', run }), handed.promise])
    },

    /** After each look at the portal that went well. */
    async synchronized(now: Synchronized): Promise<void> {
      if (isClosed) return
      const { signal } = life
      generation = now.generation
      if (now.capable === false) {
        reports.reached(false)
        return applied ? clear() : undefined
      }
      if (now.capable === undefined) return jobs.add({ kind: 'relay', run: () => handOver(signal) })
      if (applied && !isSame(applied.owner, now.identity)) reports.forget()
      reports.reached(true)
      await jobs.add({ kind: 'sync', run: () => synchronize(now, now.generation, signal) })
    },

    clear,

    /** A server that has just started knows of nothing. */
    async runtimeReady(): Promise<void> {
      server = { confirmed: undefined, refused: undefined }
      const { signal } = life
      if (!isClosed) await jobs.add({ kind: 'relay', run: () => handOver(signal) })
    },

    /** The server says what became of the packages. */
    receive(_: unknown, message: unknown): boolean {
      const said = withoutEnvelope(message)
      if (!isStateMessage(said)) return false
      const state = readInstallState(said)
      // Of nothing but what it was given for this sign-in.
      const libraryVersion = given.get(state?.digest ?? '')
      if (state && libraryVersion !== undefined && !isClosed) reports.news({ ...state, libraryVersion })
      return true
    },

    close() {
      isClosed = true
      life.abort()
      jobs.drop()
      reports.reached(false)
      reports.forget()
    },
  }
}
export type PackageLibrary = ReturnType<typeof createPackageLibrary>
