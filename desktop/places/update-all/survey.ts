import { allowedServerOrigin } from '../servers/server-address.ts'
import { type EnginesAnswer, type Machine, type UpdateCheck, type UpdateStatus, updateRoutes } from './update-routes.ts'

/** What a saved server says of its updates before anything is done. */
export interface ServerSurvey {
  readonly reach: 'ok' | 'unreachable' | 'signed-out'
  /** Nothing on a server that doesn't look for updates. */
  readonly check?: UpdateCheck | undefined
  readonly status?: UpdateStatus | undefined
  /** The person isn't an admin there. */
  readonly adminOnly?: boolean
  readonly engines?: EnginesAnswer | undefined
}

export async function surveyServer(machine: Machine, isFresh = false): Promise<ServerSurvey> {
  if (!allowedServerOrigin(machine.origin)) return { reach: 'unreachable' }
  const routes = updateRoutes(machine)
  const { status: code, check } = await routes.check(isFresh)
  if (code === 401 || code === 403) return { reach: 'signed-out' }
  if (code === undefined) return { reach: 'unreachable' }
  const engines = await routes.engines({ isFresh })
  if (code === 404) return { reach: 'ok', engines }
  if (!check) return { reach: 'unreachable' }
  const { isAnswered, isAdminOnly, status } = await routes.status()
  return isAnswered ? { reach: 'ok', check, status, adminOnly: isAdminOnly, engines } : { reach: 'unreachable' }
}

/** Why a server isn't updated from here. */
export type ServerSkipWhy =
  | 'unreachable'
  | 'signed-out'
  | 'up-to-date'
  | 'admin-only'
  /** By a command that somebody runs there. */
  | 'by-hand'
  | 'held'
  | 'updating'
  | 'too-soon'
export type ServerPlan =
  | { readonly updates: true; readonly current: string; readonly latest: string; readonly activeTurns: number }
  | {
      readonly updates: false
      readonly why: ServerSkipWhy
      readonly current?: string
      readonly latest?: string
      readonly command?: string
    }

/** The first that holds says why a server with a newer release keeps its own. */
const reasons: readonly [ServerSkipWhy, (survey: ServerSurvey, now: number) => boolean][] = [
  ['admin-only', ({ adminOnly }) => adminOnly === true],
  ['by-hand', ({ status }) => !status],
  ['updating', ({ status }) => ['requested', 'running'].includes(status?.run?.outcome ?? '')],
  ['held', ({ status }) => status?.mode === 'held'],
  ['by-hand', ({ status }) => status?.mode !== 'button'],
  ['too-soon', ({ status }, now) => (status?.retryAt ?? 0) > now],
]

/** Whether a server is updated, and to which release: the newest that it names itself, whatever this app's own. */
export function serverPlan(survey: ServerSurvey, now: number): ServerPlan {
  const { reach, check, status } = survey
  if (reach !== 'ok') return { updates: false, why: reach }
  if (!check) return { updates: false, why: 'by-hand' }
  const { current, latest, available } = check
  if (!available || !latest) return { updates: false, why: 'up-to-date', current }

  const [why] = reasons.find(([, holds]) => holds(survey, now)) ?? []
  if (!why) return { updates: true, current, latest, activeTurns: status?.activeTurns ?? 0 }
  const command = why === 'by-hand' ? (status?.command ?? check.command) : undefined
  return { updates: false, why, current, latest, ...(command && { command }) }
}

export interface EnginePlan {
  readonly driverKind: string
  readonly name: string
  readonly current: string
  readonly latest: string
}

export const isSettled = ({ state }: EnginesAnswer['engines'][number]) => state === 'current' || state === 'updated'

/** The coding engines of a machine that have a newer release. */
export const enginesPlan = (answer: EnginesAnswer | undefined): EnginePlan[] =>
  (answer?.engines ?? []).flatMap((engine) => {
    const { driverKind, name, current, latest } = engine
    return isSettled(engine) || !latest ? [] : [{ driverKind, name, current, latest }]
  })
