import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { oneLine } from '../../ground/saved-places/cleaning.ts'
import { cloudAddress, firstOfEach, listOf, moment, onlyTrue, role, teamId, text, whole } from './forms.ts'
import { operationForm } from './operation.ts'

/** The steps of a Cloud's setup, in the order in which it passes them. */
export const CLOUD_SETUP_STEPS = ['reserving', 'storage', 'starting', 'checking'] as const

/** The service's words for how a Cloud is, and ours. */
export const MACHINE_STATUSES = {
  setting_up: 'provisioning',
  ready: 'ready',
  stopped: 'stopped',
  payment_problem: 'payment-problem',
  failed: 'failed',
} as const
export type CloudMachineStatus = (typeof MACHINE_STATUSES)[keyof typeof MACHINE_STATUSES]

/** Whether a Cloud that sleeps when it is idle is awake. Plans that never sleep have none. */
export const powerForm = v.object({
  state: v.picklist(['awake', 'asleep', 'waking']),
  since: moment,
  sleeps: onlyTrue,
})
export type CloudPower = v.InferOutput<typeof powerForm>

/** The computer that an ended Cloud's things come home to. */
const homecoming = v.object({
  installationId: v.pipe(v.string(), v.regex(/^[\w-]{22,64}$/)),
  name: v.pipe(v.string(), v.trim(), text(100)),
})
const hold = v.pipe(v.object({ until: moment, homecoming: lenient(homecoming) }), v.transform(withoutMissing))

/** The addresses that a Cloud had before, never its present one. */
export const formerOriginsForm = lenient(listOf(v.unknown(), 8))
export const readFormerOrigins = (sent: readonly unknown[] | undefined, origin: string | null | undefined) => {
  const former = firstOfEach((sent ?? []).filter(isCloudAddress), (address) => address).filter((old) => old !== origin)
  return former.length > 0 ? former : undefined
}
const isCloudAddress = (value: unknown): value is string => v.is(cloudAddress, value)

/** One Cloud's machine. Malformed in what matters, it is none at all; a malformed detail is left out. */
const machineForm = v.pipe(
  v.object({
    state: v.picklist(Object.keys(MACHINE_STATUSES) as (keyof typeof MACHINE_STATUSES)[]),
    origin: v.nullish(cloudAddress),
    setup: lenient(
      v.pipe(v.object({ step: v.picklist(CLOUD_SETUP_STEPS), slow: lenient(onlyTrue) }), v.transform(withoutMissing)),
    ),
    retryAt: lenient(moment),
    disk: lenient(
      v.pipe(
        v.object({ gb: whole(1, 10_000), maxGb: whole(1, 10_000) }),
        v.check(({ gb, maxGb }) => maxGb >= gb),
      ),
    ),
    unreachable: lenient(
      /** The server that it runs on restarts, or it stopped answering. */
      v.object({ cause: v.picklist(['host', 'no_answer']), since: moment }),
    ),
    power: lenient(powerForm),
    hold: lenient(hold),
    formerOrigins: formerOriginsForm,
    operation: lenient(operationForm),
    moves: lenient(onlyTrue),
  }),
  v.check(({ state, origin }) => state !== 'ready' || Boolean(origin)),
  v.transform(({ state, origin, setup, retryAt, unreachable, operation, formerOrigins, ...rest }) => {
    const status: CloudMachineStatus = MACHINE_STATUSES[state]
    const comingOrThere = status === 'ready' || status === 'provisioning'
    return withoutMissing({
      ...rest,
      status,
      origin: origin ?? undefined,
      formerOrigins: readFormerOrigins(formerOrigins, origin),
      setup: status === 'provisioning' ? setup : undefined,
      retryAt: status === 'failed' ? retryAt : undefined,
      unreachable: status === 'ready' ? unreachable : undefined,
      // A Cloud that failed keeps its own screen and its retry.
      operation: comingOrThere ? operation : undefined,
    })
  }),
)
export type CloudMachine = v.InferOutput<typeof machineForm>
export const parseCloudSummary = cleaner(machineForm)

const teamForm = v.pipe(
  v.object({
    id: teamId,
    name: v.pipe(
      v.string(),
      v.transform((name) => oneLine(name).slice(0, 80)),
      v.minLength(1),
    ),
    role,
    machine: v.optional(v.unknown()),
  }),
  /** Null while the team has no Cloud. */
  v.transform((team) => ({ ...team, machine: parseCloudSummary(team.machine) ?? null })),
)
export type CloudTeam = v.InferOutput<typeof teamForm>
const teamsForm = v.fallback(listOf(teamForm, 50), [])

export const parseCloudTeams = (input: unknown): CloudTeam[] => firstOfEach(v.parse(teamsForm, input), ({ id }) => id)

/** The team whose Cloud opens first, for somebody who was invited and has no Cloud of their own. */
export function parseCloudLanding(input: unknown, teams: readonly CloudTeam[]): { teamId: string } | undefined {
  const read = v.safeParse(v.object({ teamId: v.picklist(teams.map(({ id }) => id)) }), input)
  return read.success ? read.output : undefined
}

/** How far My Cloud's setup has come; nothing while it isn't being set up. A step that isn't known yet is missing. */
export const machineSetup = (
  machine: CloudMachine | undefined,
): Partial<NonNullable<CloudMachine['setup']>> | undefined =>
  machine?.status === 'provisioning' ? (machine.setup ?? {}) : undefined
