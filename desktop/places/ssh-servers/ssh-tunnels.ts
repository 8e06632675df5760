import type { ChildProcess } from 'node:child_process'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { type SshRecord, tunnelOrigin } from '../../ground/saved-places/cleaning.ts'
import { type EnvironmentEntry, isRemote } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { eachLine } from './each-line.ts'
import { type SshClient, whenEnded } from './ssh-client.ts'
import { type SshProblem, sshProblem } from './ssh-problem.ts'
import type { OpenTunnelEnd } from './tunnel-end.ts'

const BACKOFF_MS = [2_000, 5_000, 15_000, 30_000, 60_000] as const
/** A connection that lasted so long begins with the shortest wait again. */
const LASTED_MS = 60_000
const [SOON_MS, LATER_MS] = [500, 15_000]
/** A server that starts may take so long before it counts as not there. */
const PATIENCE_MS = 20_000
const ANSWER_MS = 3_000
const READY_MS = 15_000
const SAID_MAX = 2_000

/** How a tunnel is, for the person. */
export interface TunnelView {
  /** "noServer": ssh is connected, but nothing answers there. */
  readonly state: 'connecting' | 'up' | 'noServer' | 'down'
  /** Only with "down". "port": another program has this computer's end. */
  readonly problem?: SshProblem | 'port'
}
export type TunnelsView = Readonly<Record<string, TunnelView>>

type Phase = 'signing in' | 'listening' | 'up' | 'silent' | 'dropped'
type Event = 'ssh listens' | 'answer' | 'silence' | 'long silence' | 'ssh ended' | 'time to retry'
type Start = 'ssh' | 'question' | 'question soon' | 'question later' | 'wait'

const TURNS: readonly (readonly [from: Phase, event: Event, to: Phase, starts: Start])[] = [
  ['signing in', 'ssh listens', 'listening', 'question'],
  ['signing in', 'ssh ended', 'dropped', 'wait'],
  ['listening', 'answer', 'up', 'question later'],
  ['listening', 'silence', 'listening', 'question soon'],
  ['listening', 'long silence', 'silent', 'question later'],
  ['listening', 'ssh ended', 'dropped', 'wait'],
  ['up', 'answer', 'up', 'question later'],
  ['up', 'silence', 'up', 'question later'],
  ['up', 'long silence', 'silent', 'question later'],
  ['up', 'ssh ended', 'dropped', 'wait'],
  ['silent', 'answer', 'up', 'question later'],
  ['silent', 'silence', 'silent', 'question later'],
  ['silent', 'long silence', 'silent', 'question later'],
  ['silent', 'ssh ended', 'dropped', 'wait'],
  ['dropped', 'time to retry', 'signing in', 'ssh'],
]
/** What the person sees from then on. In all other phases a tunnel stays as it was: one that dropped is "down" until it is up. */
const SHOWN: Partial<Record<Phase, TunnelView['state']>> = { up: 'up', silent: 'noServer', dropped: 'down' }

interface Tunnel {
  readonly id: string
  readonly ssh: SshRecord
  /** Opened for a server that is about to be saved. */
  held: boolean
  phase: Phase
  view: TunnelView
  attempts: number
  /** None while another program has the port. */
  end?: ReturnType<OpenTunnelEnd>
  /** The connection that counts now: what an earlier one still says doesn't. */
  connection: Connection | undefined
  callOff: () => void
  readonly waiting: Set<(isUp: boolean) => void>
}

interface Connection {
  child?: ChildProcess
  /** Where ssh listens. */
  socket: string
  readonly startedAt: number
  listensSince: number
  /** All but how it goes on. */
  said: string
}
const newConnection = (startedAt: number): Connection => ({ socket: '', startedAt, listensSince: 0, said: '' })

/** Keeps a way open to each server that is reached over SSH, so that its saved address goes on answering. */
export function createSshTunnels({
  client,
  openEnd,
  fetch,
  onChange,
  started = () => {},
  clock = realClock,
  log,
}: {
  client: Pick<SshClient, 'forward'>
  openEnd: OpenTunnelEnd
  /** Without any sign-in. */
  fetch: Fetch
  onChange: (view: TunnelsView) => void
  /** Told of all processes that run, each time one has begun. */
  started?: (children: readonly ChildProcess[]) => void
  clock?: Clock
  log: Log
}) {
  const tunnels = new Map<string, Tunnel>()

  const view = (): TunnelsView => Object.fromEntries([...tunnels].map(([id, tunnel]) => [id, tunnel.view]))
  const changed = () => onChange(view())

  function happened(tunnel: Tunnel, event: Event, problem?: TunnelView['problem']) {
    const turn = TURNS.find(([from, on]) => from === tunnel.phase && on === event)
    if (!turn) return
    const [, , phase, starts] = turn
    tunnel.phase = phase
    const state = SHOWN[phase]
    if (state) show(tunnel, { state, ...(problem && { problem }) })
    // Whoever heard of it can have ended the tunnel, or begun it anew.
    if (tunnel.phase === phase && tunnels.get(tunnel.id) === tunnel) start[starts](tunnel)
  }

  const start: Readonly<Record<Start, (tunnel: Tunnel) => void>> = {
    ssh: connect,
    question: askServer,
    'question soon': (tunnel) => later(tunnel, SOON_MS, askServer),
    'question later': (tunnel) => later(tunnel, LATER_MS, askServer),
    wait(tunnel) {
      const ms = BACKOFF_MS[Math.min(tunnel.attempts, BACKOFF_MS.length - 1)] as number
      tunnel.attempts += 1
      later(tunnel, ms, () => happened(tunnel, 'time to retry'))
    },
  }

  function later(tunnel: Tunnel, ms: number, run: (tunnel: Tunnel) => void) {
    tunnel.callOff()
    tunnel.callOff = clock.after(ms, () => run(tunnel))
  }

  function show(tunnel: Tunnel, next: TunnelView) {
    const { state, problem } = tunnel.view
    if (state === next.state && problem === next.problem) return
    tunnel.view = next
    if (next.state === 'up') answerWaiting(tunnel, true)
    changed()
  }

  function answerWaiting({ waiting }: Tunnel, isUp: boolean) {
    for (const answer of waiting) answer(isUp)
    waiting.clear()
  }

  function connect(tunnel: Tunnel) {
    const { target, sshPort, localPort, remotePort } = tunnel.ssh
    const connection = newConnection(clock.now())
    tunnel.connection = connection
    tunnel.end ??= openEnd(localPort)
    if (!tunnel.end) return ended(tunnel, connection, 'port')
    let child: ChildProcess
    try {
      connection.socket = tunnel.end.socket()
      child = client.forward(target, { socket: connection.socket, remote: remotePort, sshPort })
    } catch (error) {
      log(`ssh tunnel ${tunnel.id}: ${reasonOf(error)}`)
      return ended(tunnel, connection, 'other')
    }
    connection.child = child
    // Its end decides.
    child.on('error', (error) => {
      connection.said += error.message
    })
    eachLine(child.stderr, (line) => hear(tunnel, connection, line))
    whenEnded(child, clock, () => ended(tunnel, connection))
    started(children())
  }

  const children = () => [...tunnels.values()].flatMap(({ connection }) => connection?.child ?? [])

  function hear(tunnel: Tunnel, connection: Connection, line: string) {
    if (tunnel.connection !== connection) return
    if (!line.startsWith('debug1: ')) {
      connection.said = `${connection.said}${line}\n`.slice(-SAID_MAX)
      if (line.includes(`cannot bind to path ${connection.socket}`)) ended(tunnel, connection)
    } else if (line.endsWith(`Local forwarding listening on path ${connection.socket}.`)) {
      connection.listensSince = clock.now()
      happened(tunnel, 'ssh listens')
    }
  }

  function ended(tunnel: Tunnel, connection: Connection, why?: TunnelView['problem']) {
    if (tunnel.connection !== connection) return
    endConnection(tunnel)
    if (clock.now() - connection.startedAt > LASTED_MS) tunnel.attempts = 0
    const problem = why ?? sshProblem(connection.said)
    log(`ssh tunnel ${tunnel.id}: closed (${problem})`)
    happened(tunnel, 'ssh ended', problem)
  }

  function endConnection(tunnel: Tunnel) {
    tunnel.callOff()
    tunnel.connection?.child?.kill('SIGTERM')
    tunnel.connection = undefined
  }

  async function askServer(tunnel: Tunnel) {
    const { connection } = tunnel
    if (!connection) return
    const answer = await ask(`${tunnelOrigin(tunnel.ssh)}/api/health`, { fetch, wholeMs: ANSWER_MS, clock })
    if (tunnel.connection !== connection) return
    const isThere = answer.outcome === 'answer' && answer.ok && isOurs(answer.json)
    const isLong = clock.now() - connection.listensSince > PATIENCE_MS
    happened(tunnel, isThere ? 'answer' : isLong ? 'long silence' : 'silence')
  }

  /** The person wants to go there now, and the next try may be a minute away. */
  function hurry(tunnel: Tunnel) {
    if (tunnel.phase === 'silent') void askServer(tunnel)
    if (tunnel.phase !== 'dropped') return
    tunnel.callOff()
    tunnel.attempts = 0
    happened(tunnel, 'time to retry')
  }

  function add(id: string, ssh: SshRecord, held: boolean) {
    stop(id)
    const tunnel: Tunnel = {
      ...{ id, ssh, held, phase: 'signing in', view: { state: 'connecting' }, attempts: 0, connection: undefined },
      callOff() {},
      waiting: new Set(),
    }
    tunnels.set(id, tunnel)
    connect(tunnel)
    changed()
  }

  function stop(id: string) {
    const tunnel = tunnels.get(id)
    if (!tunnel) return
    tunnels.delete(id)
    endConnection(tunnel)
    tunnel.end?.close()
    answerWaiting(tunnel, false)
    changed()
  }

  return {
    view,
    /** This computer's ends. */
    ports: () => [...tunnels.values()].map(({ ssh }) => ssh.localPort),
    /** Opens what the saved places need, and closes what none of them does. */
    sync(environments: readonly EnvironmentEntry[]) {
      const wanted = new Map(
        environments.flatMap((entry) => (isRemote(entry) && entry.ssh ? [[entry.id, entry.ssh]] : [])),
      )
      for (const { id, held } of [...tunnels.values()]) if (!held && !wanted.has(id)) stop(id)
      for (const [id, ssh] of wanted) {
        const tunnel = tunnels.get(id)
        if (tunnel && isSameWay(tunnel.ssh, ssh)) tunnel.held = false
        else add(id, ssh, false)
      }
    },
    /** Opens one for a server that is about to be saved. It stays until that has been among the places. */
    ensure(id: string, ssh: SshRecord) {
      const tunnel = tunnels.get(id)
      if (!tunnel || !isSameWay(tunnel.ssh, ssh)) add(id, ssh, true)
    },
    stop,
    /** Tries again at once. False where there is no such tunnel. */
    reconnect(id: string): boolean {
      const tunnel = tunnels.get(id)
      if (!tunnel) return false
      endConnection(tunnel)
      Object.assign(tunnel, { attempts: 0, phase: 'signing in' })
      show(tunnel, { state: 'connecting' })
      if (!tunnel.connection) connect(tunnel)
      return true
    },
    /** Settles once the server answers, or with false when the time has passed. */
    ready(id: string, ms = READY_MS): Promise<boolean> {
      const tunnel = tunnels.get(id)
      if (!tunnel || tunnel.view.state === 'up') return Promise.resolve(tunnel !== undefined)
      hurry(tunnel)
      return new Promise((done) => {
        const answer = (isUp: boolean) => {
          callOff()
          tunnel.waiting.delete(answer)
          done(isUp)
        }
        const callOff = clock.after(ms, () => answer(false))
        tunnel.waiting.add(answer)
      })
    },
    stopAll() {
      for (const id of [...tunnels.keys()]) stop(id)
    },
  }
}
export type SshTunnels = ReturnType<typeof createSshTunnels>

const isOurs = (json: unknown) => (json as { readonly app?: unknown } | null)?.app === 'marlzelk'

const isSameWay = (one: SshRecord, other: SshRecord) =>
  (['target', 'sshPort', 'localPort', 'remotePort'] as const).every((part) => one[part] === other[part])
