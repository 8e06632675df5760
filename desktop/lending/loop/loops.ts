import * as v from 'valibot'
import type { CloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import { type Clock, isWithin } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Folders } from '../grants/folders.ts'
import { type EndReason, type Grant, type Identity, isByHand, uuid } from '../grants/grant.ts'
import type { Grants } from '../grants/grants.ts'
import { OWN_HOME, type Servers } from '../grants/servers.ts'
import type { Standing } from '../grants/standing.ts'
import type { ExecuteSharedOperation, SharedFolder, SharedJob, SharedResult } from '../job.ts'
import type { ActingBots } from './acting-bots.ts'
import { introduction } from './connect.ts'
import type { DeviceLinks, LentOverLink } from './device-links.ts'
import { isActive, readActingBot, readPolled, readSharedOperation } from './job-forms.ts'
import { isRefused, LendingFailure, type LendingRequest, type Problem } from './lending-request.ts'
import { doJob, failed, type LentScreen } from './one-job.ts'
import { pause } from './pause.ts'

const AGAIN_MS = 5_000
const RECONNECT_EVERY_MS = 15 * 60_000
/** A server that doesn't hold the question for a job open would be asked without end. */
const EMPTY_MS = 1_000
const LEASE_ANSWER_MS = 4_000
/** Others may have been let into a server of the person's own meanwhile. */
const STILL_OWN_MS = 5 * 60_000
/** The drive of a folder that wasn't there may be in by now. */
const AWAY_MS = 30_000

/** How lending to one place goes now. */
export interface Status {
  readonly connected: boolean
  readonly problem?: Problem | EndReason | 'paused' | 'asleep' | 'waiting' | undefined
  /** One word more. */
  readonly why?: LendingFailure['why']
  /** What failed, in English. */
  readonly error?: string | undefined
}

/** What was done here, for the person to read. */
export interface Done {
  readonly place: RemoteEntry
  readonly folders: readonly SharedFolder[]
  /** Missing for a request that made no sense. */
  readonly operation?: SharedJob['operation']
  readonly result: SharedResult
}

interface Run {
  readonly place: RemoteEntry
  readonly signal: AbortSignal
  end(): void
  /** Its link is kept by itself, once it was begun. */
  isLinked: boolean
}

interface LoopNeeds {
  readonly grants: Grants
  readonly servers: Servers
  readonly folders: Folders
  readonly request: LendingRequest
  readonly acting: ActingBots
  readonly links: DeviceLinks
  gateOf(place: RemoteEntry): CloudPowerGate | undefined
  standing(place: RemoteEntry, grant: Grant): Standing
  /** Settles once a place has heard of each end before. One that came late would end what has begun since. */
  goodbyesHeard(place: string): Promise<unknown> | undefined
  /** What the person says now, whatever the grant says. */
  mayRunCommands(place: RemoteEntry, grant: Grant): boolean
  /** Fails where this computer may not be lent to servers that are neither Clouds nor the person's own. */
  requireAllowed(): Promise<void>
  /** Turns the grant off. */
  end(place: RemoteEntry, why: EndReason): void
  /** Stops until the sign-in lets it go on. */
  hold(place: RemoteEntry): void
  /** Signs this app in anew at a Cloud that doesn't know it any more. */
  reconnect(origin: string): Promise<boolean>
  readonly execute: ExecuteSharedOperation
  readonly screen: LentScreen | undefined
  lendsOverLink(place: string): LentOverLink
  /** The ids of this computer's own servers, for MCP servers that are kept for it. Nothing where none can run. */
  localEnvironments(): readonly string[] | undefined
  record(done: Done): void
  changed(): void
  readonly clock: Clock
}

/** Fetches jobs from every place that may use this computer, and does one at a time. No port is open here for any of it. */
export function createLoops(needs: LoopNeeds) {
  const { grants, servers, folders, request, acting, links, clock } = needs
  const runs = new Map<string, Run>()
  const statuses = new Map<string, Status>()
  const reconnectedAt = new Map<string, number>()
  let busy: { readonly place: string; readonly action: string } | undefined

  const loops = {
    runs: (place: string) => runs.has(place),
    status: (place: string): Status => statuses.get(place) ?? { connected: false },
    /** The job that is done here now. */
    busy: () => busy,
    start(place: RemoteEntry) {
      loops.stop(place.id)
      const ending = new AbortController()
      const run = { place, signal: ending.signal, end: () => ending.abort(), isLinked: false }
      runs.set(place.id, run)
      void serve(run)
    },
    /** Ends whatever is under way for a place. Its server isn't told. */
    stop(place: string, status?: Status) {
      runs.get(place)?.end()
      runs.delete(place)
      acting.forget(place)
      if (status) statuses.set(place, status)
      else statuses.delete(place)
    },
    close() {
      for (const place of [...runs.keys()]) loops.stop(place)
    },
  }
  return loops

  async function serve(run: Run) {
    while (!run.signal.aborted) {
      try {
        await connect(run)
      } catch (error) {
        if (!run.signal.aborted) await waitAfter(run, error as Error)
      }
    }
  }

  /** The grant as it is now. Fails while it may not be used. */
  async function usable({ place, signal }: Run): Promise<Grant> {
    const grant = grants.grant(place.id)
    if (grant && isByHand(grant)) await needs.requireAllowed()
    signal.throwIfAborted()
    if (!grant?.enabled || needs.standing(place, grant).now !== 'run') throw new Error('lending waits')
    return grant
  }

  async function connect(run: Run) {
    const { place, signal } = run
    const { folders: lent } = await provenGrant(run)
    const there = await folders.there(lent)
    await needs.goodbyesHeard(place.id)
    const grant = await usable(run)
    const terminal = needs.mayRunCommands(place, grant)
    await request(place, '/api/shared-computers/connect', {
      json: introduction({
        grant: { ...grant, terminal },
        folders: there,
        takes: servers.takes(place.id),
        overLink: needs.lendsOverLink(place.id),
        localEnvironments: needs.localEnvironments(),
      }),
      signal,
      secret: grant.secret,
    })
    signal.throwIfAborted()
    report(run, { connected: true })
    const { internet, chrome } = needs.lendsOverLink(place.id)
    if (!run.isLinked && (internet || chrome)) {
      run.isLinked = true
      void links.keep(place, signal)
    }
    let provenAt = clock.now()
    let lookedAt = clock.now()
    for (;;) {
      await answerNext(run, there)
      if (there.length < lent.length && !isWithin(AWAY_MS, lookedAt, clock.now())) {
        lookedAt = clock.now()
        if ((await folders.there(lent)).length !== there.length) return
      }
      if (!isOwnServer(grant) || isWithin(STILL_OWN_MS, provenAt, clock.now())) continue
      await provenGrant(run)
      provenAt = clock.now()
    }
  }

  /** Makes sure that the server is the one that the grant is for. */
  async function provenGrant(run: Run): Promise<Grant> {
    const { place, signal } = run
    const { cloud, own } = await usable(run)
    const identity = await (cloud ? servers.ofCloud : own ? servers.ofOwn : servers.ofOther)(place)
    const grant = await usable(run)
    const isSame = (field: keyof Identity) => grant[field] === identity[field]
    if (isSame('sessionId') && isSame('environmentId')) return grant
    if (isByHand(grant)) throw new LendingFailure('Server sign-in changed. Review computer access again in Settings.')
    if (grant.environmentId && !isSame('environmentId')) {
      needs.end(place, 'machine-changed')
      signal.throwIfAborted()
    }
    // This app was signed in there anew, or for the first time.
    const bound = { ...grant, ...identity }
    grants.put(place.id, bound)
    return bound
  }

  async function answerNext(run: Run, there: readonly SharedFolder[]) {
    const { place, signal } = run
    const before = await usable(run)
    const asked = clock.now()
    const falls = needs.gateOf(place)?.signal()
    const polled = readPolled(
      await request(place, `/api/shared-computers/${before.id}/poll`, {
        json: {},
        signal: falls ? AbortSignal.any([signal, falls]) : signal,
        secret: before.secret,
      }),
    )
    const grant = await usable(run)
    if (!polled) return pause(clock, asked + EMPTY_MS - clock.now(), signal)
    const { id } = polled
    if (!v.is(uuid, id)) throw new LendingFailure('Invalid computer request')
    const answer = (result: SharedResult) =>
      request(place, `/api/shared-computers/${grant.id}/result`, {
        json: { jobId: id, result },
        signal,
        secret: grant.secret,
      })

    const operation = readSharedOperation(polled.operation, grant.id)
    if (!operation) {
      needs.record({ place, folders: there, result: failed('Refused a malformed request') })
      return answer(failed('Invalid computer request'))
    }
    if (busy) return answer(failed('This computer is busy with another server'))
    const job: SharedJob = { id, operation, by: readActingBot(polled.by) }
    const result = await work(run, job, { ...grant, folders: there, terminal: needs.mayRunCommands(place, grant) })
    needs.record({ place, folders: there, operation, result })
    signal.throwIfAborted()
    // Once: nobody knows what a second try would do here.
    return answer(result)
  }

  async function work(run: Run, job: SharedJob, grant: Grant): Promise<SharedResult> {
    const { place, signal } = run
    busy = { place: place.id, action: job.operation.action }
    const leaves = job.by && acting.begin(place.id, job.by)
    needs.changed()
    try {
      return await doJob({
        job,
        grant,
        execute: needs.execute,
        screen: needs.screen,
        signal,
        clock,
        renew: (stopped) => renew(run, job, stopped),
      })
    } finally {
      busy = undefined
      leaves?.()
      needs.changed()
    }
  }

  async function renew(run: Run, { id }: SharedJob, signal: AbortSignal): Promise<boolean | undefined> {
    try {
      const { id: computer, secret } = await usable(run)
      const route = `/api/shared-computers/${computer}/lease`
      return isActive(
        await request(run.place, route, { json: { jobId: id }, signal, secret, wholeMs: LEASE_ANSWER_MS }),
      )
    } catch (error) {
      const { status = 500 } = error as Partial<LendingFailure>
      const grant = grants.grant(run.place.id)
      const mayGoOn = grant !== undefined && needs.standing(run.place, grant).now === 'run'
      return status < 500 || !mayGoOn ? false : undefined
    }
  }

  async function waitAfter(run: Run, { message, problem, why, status }: Error & Partial<LendingFailure>) {
    const { place, signal } = run
    const grant = grants.grant(place.id)
    if (!grant?.enabled) return loops.stop(place.id)
    const standing = needs.standing(place, grant)
    if (standing.now === 'end') return needs.end(place, standing.why)
    if (standing.now === 'wait') {
      if (standing.for !== 'wake') return needs.hold(place)
      report(run, { connected: false, problem: 'asleep' })
      return needs.gateOf(place)?.wait(signal)
    }
    if (problem === 'not-own') return needs.end(place, problem)
    const isUnknown = problem === 'connect-first' || status === 401
    const word = problem ?? (isRefused(status) ? 'connect-first' : 'waiting')
    report(run, { connected: false, error: message, ...(grant.cloud && { problem: word, why }) })
    // A Cloud that only forgot this computer, as after a restart, takes it back without that.
    if (grant.cloud && isUnknown && (await signsIn(place))) return undefined
    return pause(clock, AGAIN_MS, signal)
  }

  async function signsIn({ id, origin }: RemoteEntry): Promise<boolean> {
    if (isWithin(RECONNECT_EVERY_MS, reconnectedAt.get(id) ?? Number.NEGATIVE_INFINITY, clock.now())) return false
    reconnectedAt.set(id, clock.now())
    return needs.reconnect(origin).catch(() => false)
  }

  function report(run: Run, status: Status) {
    statuses.set(run.place.id, status)
    needs.changed()
  }
}

/** Also the one that the person's bots moved to. */
const isOwnServer = ({ own, cloud }: Grant) => own === true || cloud?.accountId.startsWith(OWN_HOME) === true
