import * as v from 'valibot'
import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { succeeds } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import type { WayIn } from '../companion/settings.ts'
import { checkTailscale, type TailscaleCheck, type TailscaleProblem } from './tailscale-check.ts'
import { createTailscaleServe, type Front, type Served } from './tailscale-serve.ts'

/** The server says at once how it answers. */
const ANSWER_MS = 5_000

/** How this computer is open to the person's others. */
interface TailnetShareState {
  /** The person wants it, and nobody forbids it. */
  readonly on: boolean
  /** What the others open. Nothing while nothing answers there. */
  readonly origin: string | null
  readonly https: boolean
  /** Why nothing answers. */
  readonly problem: TailscaleProblem | 'not-listening' | null
  /** There could be https, if Tailscale took wishes from this person. */
  readonly isDenied?: boolean
}

/** What the server is to answer: under a name, and where Tailscale answers for it with https. */
type Share = { readonly name: string; readonly served?: string; readonly addresses?: 'interface' } | null

const OFF: TailnetShareState = { on: false, origin: null, https: false, problem: null }
const answerForm = v.object({
  type: v.literal('marlzelk:tailnet-share-state'),
  origin: v.fallback(v.nullable(v.string()), null),
})

/**
 * Opens this computer's server to the person's other computers on their tailnet, and to nobody else: behind Tailscale's own
 * https where that is to be had, otherwise the server listens there itself.
 */
export function createTailnetShare({
  route,
  server,
  allowed,
  check = checkTailscale,
  serve: program,
  changed,
  clock = realClock,
  log,
}: {
  /** The way over Tailscale, as the person chose it. */
  route: () => WayIn
  /** This computer's, while it can be asked. */
  server: () => { readonly child: Child; readonly port: number } | undefined
  /** Whether the person's organization lets this computer be opened. */
  allowed: () => boolean
  check?: () => Promise<TailscaleCheck>
  serve: Omit<Parameters<typeof createTailscaleServe>[0], 'ended' | 'clock' | 'log'>
  changed: (state: TailnetShareState) => void
  clock?: Clock
  log: Log
}) {
  let state = OFF
  let wasAllowed: boolean | undefined
  let isQuitting = false
  /** Tailscale's https ended by itself. It is tried again once the server or the person changes something. */
  let hasFailed = false
  /** The server that has a share, if it still runs. */
  let told: Child | undefined
  let answer: PromiseWithResolvers<string | null> | undefined
  const { inTurn } = createTurns()
  const serve = createTailscaleServe({
    ...program,
    ended() {
      hasFailed = true
      void succeeds(settle())
    },
    clock,
    log,
  })

  function become(next: TailnetShareState): TailnetShareState {
    state = next
    changed(state)
    return state
  }

  /** One after the other: each brings all in line with what is wanted by then. */
  const settle = () => inTurn(bringInLine)

  async function bringInLine(): Promise<TailnetShareState> {
    await serve.endLeft()
    wasAllowed = allowed()
    if (isQuitting) return state
    const wanted = route()
    const running = server()
    if (!running || !wanted.on || !wanted.computers || !wasAllowed) {
      await close()
      return become(OFF)
    }
    const found = await check()
    // Once known, a name is enough: the server listens as soon as Tailscale runs.
    const name = found.state === 'ready' ? found.name : wanted.name
    const problem = found.state === 'ready' ? 'not-listening' : found.state
    if (!name) {
      await close()
      return become({ ...OFF, on: true, problem })
    }
    const front = { name, port: running.port }
    const { origin: served, isDenied } = (await serve.current(front)) ?? (await begin(found, front))
    if (isQuitting) return state
    const origin = (await tell(shareOf(name, served))) ?? null
    return become({
      on: true,
      origin,
      https: served !== undefined,
      problem: origin === null ? problem : null,
      ...(isDenied && { isDenied }),
    })
  }

  async function begin(found: TailscaleCheck, front: Front): Promise<Served> {
    if (isQuitting || hasFailed || found.state !== 'ready' || !found.https || !found.cli) return {}
    return serve.begin(found.cli, front)
  }

  async function close() {
    await serve.stop()
    if (told && told === server()?.child) await tell(null)
  }

  /** Answers where the server can be opened now. */
  async function tell(share: Share): Promise<string | null | undefined> {
    const child = server()?.child
    answer = Promise.withResolvers()
    try {
      child?.post({ type: 'marlzelk:tailnet-share', share })
    } catch {
      return undefined
    }
    if (!child) return undefined
    told = share ? child : undefined
    return Promise.race([answer.promise, wait(clock, ANSWER_MS).then(() => undefined)])
  }

  return {
    state: () => state,

    /** The person chose anew or wants it tried again, or there is a new server, which knows of no share yet. */
    apply() {
      hasFailed = false
      return settle()
    },

    /** The organization may have changed its mind. */
    recheck: async () => (allowed() === wasAllowed ? state : settle()),

    /** The server says where it can be opened, also unasked, as when Tailscale comes or goes. */
    receive(child: Child, message: unknown): boolean {
      const given = v.safeParse(answerForm, message)
      if (!given.success) return false
      if (child !== server()?.child) return true
      const { origin } = given.output
      answer?.resolve(origin)
      if (state.on) become({ ...state, origin, problem: origin === null ? (state.problem ?? 'not-listening') : null })
      return true
    },

    /** As the app ends. Settles once Tailscale serves nothing of ours any more. */
    stop() {
      isQuitting = true
      return serve.close()
    },
  }
}

/** With https on a port of its own, the server also goes on to listen itself. */
function shareOf(name: string, served: string | undefined): Share {
  if (!served) return { name }
  return URL.parse(served)?.port ? { name, served, addresses: 'interface' } : { name, served }
}
