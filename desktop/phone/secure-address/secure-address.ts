import { rm } from 'node:fs/promises'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { isOriginTarget, type OriginTarget } from '../companion/private-origin.ts'
import type { Guarded } from './guardian.ts'
import type { StartGuardian } from './start-guardian.ts'
import { writeToken } from './token-files.ts'

/** Where whatever comes by the address enters this computer. */
export const GATEWAY_PORT = 8812
const CHECKS_MS = 15_000
const CHECK_MS = 2_500
const CHECK_AGAIN_MS = 250
const HEALTH_MAX_BYTES = 4_096
const RETRY_MS = 1_000
const RETRY_MAX_MS = 30_000
/** After a sleep or in another network, a connector finds its way again by itself, or never. */
const FINDS_BACK_MS = 60_000

/** How the secure address is doing, as a page may know it. */
export interface ManagedTunnelState {
  readonly status: 'stopped' | 'unavailable' | 'starting' | 'ready' | 'retrying'
  readonly endpoint?: string
  readonly error?: string
  readonly retryInMs?: number
}

interface Served {
  readonly endpoint: string
  /** The connector's. */
  readonly token: string
  /** The companion that runs now. */
  readonly target: OriginTarget
}

interface Run {
  readonly served: Served
  readonly end: AbortController
  /** Settles once its first try has worked out, or hasn't. */
  readonly tried: Promise<unknown>
  /** Settles once nothing of it is left. */
  readonly over: Promise<unknown>
}

/** Serves this computer's secure address, for as long as it should. */
export function createSecureAddress({
  connector,
  folder,
  startGuardian,
  fetch,
  changed,
  clock = realClock,
  log,
}: {
  /** The program that does it. */
  readonly connector: string | undefined
  /** For its tokens, which never stay there. */
  readonly folder: string
  readonly startGuardian: StartGuardian
  readonly fetch: Fetch
  /** Told of each state. */
  readonly changed: (state: ManagedTunnelState) => void
  readonly clock?: Clock
  readonly log: Log
}) {
  let state: ManagedTunnelState = { status: 'stopped' }
  let running: Run | undefined
  let disturbed = Promise.withResolvers<'disturbed'>()

  function tell(next: ManagedTunnelState) {
    state = next
    changed(next)
  }

  const address = {
    state: () => state,

    /** Settles once the address has answered, or has failed to. */
    async start(served: Served): Promise<ManagedTunnelState> {
      const isSame = running && !running.end.signal.aborted && JSON.stringify(running.served) === JSON.stringify(served)
      if (!isSame || state.status === 'retrying' || state.status === 'unavailable') begin(served)
      await running?.tried
      return state
    },

    /** Ends it at once. Settles when nothing of it is left, or it was asked for long enough. */
    async stop(): Promise<ManagedTunnelState> {
      const ending = running
      ending?.end.abort()
      await ending?.over
      if (running !== ending) return state
      running = undefined
      if (state.status !== 'stopped') tell({ status: 'stopped', ...(state.endpoint && { endpoint: state.endpoint }) })
      return state
    },

    /** The computer has slept, or is in another network. The connector may say that it runs while nobody gets through. */
    lookAgain() {
      disturbed.resolve('disturbed')
      disturbed = Promise.withResolvers()
    },
  }
  return address

  function begin(served: Served) {
    const before = running
    before?.end.abort()
    const end = new AbortController()
    const { promise: tried, resolve } = Promise.withResolvers<void>()
    const over = (async () => {
      await before?.over
      if (!end.signal.aborted) await serve(served, end.signal, resolve)
    })().finally(resolve)
    running = { served, end, tried, over }
  }

  /** Tries until it is ended: soon at first, then ever more rarely. */
  async function serve({ endpoint, token, target }: Served, ended: AbortSignal, tried: () => void) {
    if (!connector || !isOriginTarget(target)) {
      const error = 'The managed companion connector is missing from this build.'
      return tell({ status: 'unavailable', endpoint, error })
    }
    let failures = 0
    while (!ended.aborted) {
      tell({ status: 'starting', endpoint })
      const error = await attempt({ connector, target, port: GATEWAY_PORT }, { endpoint, token }, ended, () => {
        failures = 0
        tell({ status: 'ready', endpoint })
        tried()
      })
      if (ended.aborted) return
      const retryInMs = Math.min(RETRY_MS * 2 ** failures, RETRY_MAX_MS)
      failures += 1
      tell({ status: 'retrying', endpoint, error, retryInMs })
      tried()
      await Promise.race([wait(clock, retryInMs), aborted(ended)])
    }
  }

  /** One try, from its token to the end of its last program. Answers why it is over. */
  async function attempt(
    guarded: Omit<Guarded, 'tokenFile'>,
    { endpoint, token }: Omit<Served, 'target'>,
    ended: AbortSignal,
    ready: () => void,
  ): Promise<string> {
    let tokenFile = ''
    try {
      tokenFile = await writeToken(folder, token)
      if (ended.aborted) return ''
      const guardian = startGuardian({ ...guarded, tokenFile })
      const over = AbortSignal.any([ended, guardian.gone])
      try {
        let isReached = await answers(endpoint, CHECKS_MS, over)
        await removeToken(tokenFile)
        if (isReached) ready()
        while (isReached && !over.aborted) {
          const why = await Promise.race([disturbed.promise, aborted(over)])
          isReached = why !== 'disturbed' || (await answers(endpoint, FINDS_BACK_MS, over))
        }
        return guardian.gone.aborted
          ? 'The secure connection stopped unexpectedly.'
          : 'The secure connection could not be verified.'
      } finally {
        await guardian.end()
      }
    } catch {
      return 'The secure connection could not start.'
    } finally {
      await removeToken(tokenFile)
    }
  }

  async function removeToken(file: string) {
    // What it was is none of the log's business.
    await rm(file, { force: true }).catch(() => log('managed companion connector token cleanup failed'))
  }

  /** Whether it leads to this very app. Asked again and again, until it does or the time is over. */
  async function answers(endpoint: string, withinMs: number, over: AbortSignal): Promise<boolean> {
    const until = clock.now() + withinMs
    while (!over.aborted) {
      const answer = await ask(`${endpoint}/api/health`, {
        ...{ fetch, clock, wholeMs: CHECK_MS, maxBytes: HEALTH_MAX_BYTES, signal: over },
      })
      if (over.aborted) return false
      if (answer.outcome === 'answer' && answer.ok && Object(answer.json).app === 'marlzelk') return true
      if (clock.now() >= until) return false
      await Promise.race([wait(clock, CHECK_AGAIN_MS), aborted(over)])
    }
    return false
  }
}
const aborted = (signal: AbortSignal) =>
  new Promise<void>((done) => {
    if (signal.aborted) return done()
    signal.addEventListener('abort', () => done(), { once: true })
  })
