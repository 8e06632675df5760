import type { Fetch } from '../../ground/requests.ts'
import { type NoServer, readDescriptor } from './descriptor.ts'
import { isLoopbackHost, type ServerTransport, serverTransport } from './server-address.ts'
import { parseServerInput, type ServerInputProblem } from './server-input.ts'
import { inTailscaleRange, isTailnetName } from './tailnet.ts'

const ANSWER_MS = 6_000

/** A server that answered at the address that a person gave. */
export interface FoundServer {
  readonly outcome: 'found'
  readonly origin: string
  readonly environmentId: string
  /** What it calls itself. */
  readonly label: string
  readonly version: string | null
  readonly transport: ServerTransport
  /** The pairing code that came along, or the credential in its place. */
  readonly code: string | null
  readonly credential: string | null
}

type TailnetProblem = 'desktopAppTailnet' | 'tailscaleOff' | 'otherTailnet' | 'tailnetBlocked' | 'tailnetSilent'
export type ServerProbeProblem =
  | ServerInputProblem
  | TailnetProblem
  | 'unreachable'
  | 'dns'
  | 'certificate'
  | 'notZelk'
  | 'desktopApp'
  | 'loopback'
  | 'localNetwork'

/** The one thing that the person can put right. */
export interface ProbeProblem {
  readonly outcome: 'problem'
  readonly problem: ServerProbeProblem
  /** With its port. */
  readonly host?: string
  /** The pairing code that was given in place of an address. */
  readonly code?: string
  readonly reason?: 'refused' | 'timeout'
}

export interface ProbeNeeds {
  /** Of the main window's session. */
  readonly fetch: Fetch
  /** This computer's own, as its server tells it. */
  readonly ownEnvironmentId: () => Promise<string | undefined>
  /** Whether this computer is on a tailnet now. */
  readonly tailnet: () => boolean
  readonly platform?: NodeJS.Platform
  readonly timeLimit?: () => AbortSignal
}

/** Asks an address who it is, before anything is saved or opened. Never fails. */
export async function probeServer(
  { address, code }: { address: string; code?: string },
  {
    fetch,
    ownEnvironmentId,
    tailnet,
    platform = process.platform,
    timeLimit = () => AbortSignal.timeout(ANSWER_MS),
  }: ProbeNeeds,
): Promise<FoundServer | ProbeProblem> {
  const input = parseServerInput(address, code)
  if ('problem' in input) return { outcome: 'problem', ...input }

  const problems: ProbeProblem[] = []
  for (const origin of input.candidates) {
    const answer = await readDescriptor(origin, { fetch, signal: timeLimit() })
    if (typeof answer === 'string') {
      problems.push(problemOf(answer, origin, { onTailnet: tailnet(), platform }))
      continue
    }
    const { host, hostname } = new URL(origin)
    const ownId = isLoopbackHost(hostname) && (await ownEnvironmentId().catch(() => undefined))
    if (answer.environmentId === ownId) return { outcome: 'problem', problem: 'loopback', host }
    const { environmentId, label, version } = answer
    const { code, credential } = input
    return {
      outcome: 'found',
      origin,
      environmentId,
      label,
      version,
      transport: serverTransport(origin),
      code,
      credential,
    }
  }
  return problems.reduce((kept, later) => (saysMore(later, kept) ? later : kept))
}

const saysMore = (later: ProbeProblem, kept: ProbeProblem) =>
  later.problem !== 'tailnetSilent' && kept.problem !== 'desktopApp' && kept.problem !== 'desktopAppTailnet'

function problemOf(
  failure: NoServer,
  origin: string,
  { onTailnet, platform }: { onTailnet: boolean; platform: NodeJS.Platform },
): ProbeProblem {
  const { host, hostname } = new URL(origin)
  const problem = (problem: ServerProbeProblem): ProbeProblem => ({ outcome: 'problem', problem, host })
  if (isLoopbackHost(hostname)) return problem('loopback')

  const onlyTailnet = isTailnetName(hostname) || (onTailnet && inTailscaleRange(hostname))
  if (onlyTailnet && failure !== 'certificate' && failure !== 'notZelk') {
    if (failure === 'desktopApp') return problem('desktopAppTailnet')
    if (!onTailnet) return problem('tailscaleOff')
    // Its own name service knows no names of other tailnets.
    if (failure === 'dns') return problem('otherTailnet')
    // A computer that sleeps there would time out.
    return problem(failure === 'noRoute' && platform === 'darwin' ? 'tailnetBlocked' : 'tailnetSilent')
  }

  // macOS lets requests to the local network fail until the person allows them.
  const maybeKeptOff = failure === 'timeout' || failure === 'unreachable' || failure === 'noRoute'
  if (maybeKeptOff && platform === 'darwin' && serverTransport(origin) === 'private-http')
    return problem('localNetwork')
  if (failure === 'refused' || failure === 'timeout') return { ...problem('unreachable'), reason: failure }
  return problem(failure === 'noRoute' ? 'unreachable' : failure)
}
