import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { oneLine } from '../../ground/saved-places/cleaning.ts'
import { CLOUD_SWATCHES } from '../../ground/saved-places/swatches.ts'
import {
  cloudAddress,
  cloudId,
  firstOfEach,
  listOf,
  moment,
  onlyTrue,
  quantity,
  role,
  teamId,
  tier,
  whole,
} from './forms.ts'
import { CLOUD_SETUP_STEPS, formerOriginsForm, powerForm, readFormerOrigins } from './machine.ts'
import { operationForm } from './operation.ts'
import { ownCloud } from './own-clouds.ts'

/** The most Clouds of the service's list that are looked at. */
const MAX_CLOUDS = 20
const CLOUD_NAME_LIMIT = 40
/** Those that don't run. */
const DEAD = ['ended', 'stopped', 'payment_problem']

/** A release of the app, as the service names them. */
const version = v.pipe(v.string(), v.regex(/^[A-Za-z0-9][A-Za-z0-9.+-]{0,39}$/))
export const releaseVersion = cleaner(version)

/** A Cloud's or an organization's name as the service keeps it. A longer one is never cut short. */
export const cloudName = v.pipe(
  v.string(),
  v.transform((name) => oneLine(name)),
  v.minLength(1),
  v.check((name) => [...name].length <= CLOUD_NAME_LIMIT && !/[\p{Cc}<>]/u.test(name)),
)
export const cleanCloudListName = cleaner(cloudName)

const entryForm = v.pipe(
  v.object({
    id: cloudId,
    name: cloudName,
    /** Null for none, and for one that this app doesn't know. */
    color: v.fallback(v.nullable(v.picklist(CLOUD_SWATCHES)), null),
    role,
    tier: v.fallback(v.nullable(tier), null),
    runsOn: v.picklist(['cloud', 'server']),
    status: v.picklist(['checkout', 'setting_up', 'ready', 'stopped', 'payment_problem', 'ended', 'offline']),
    origin: v.nullish(cloudAddress, null),
    /** Null for a Cloud of the person's own. */
    teamId: v.nullish(teamId, null),
    /** My Cloud. */
    primary: v.boolean(),
    /** False for a server or computer of the person's own that has merely signed in with their account. */
    managed: v.optional(v.boolean(), true),
    formerOrigins: formerOriginsForm,
    setup: lenient(
      v.pipe(
        v.object({
          step: lenient(v.picklist(CLOUD_SETUP_STEPS)),
          progress: lenient(
            v.pipe(
              v.number(),
              v.finite(),
              v.transform((progress) => Math.min(1, Math.max(0, progress))),
            ),
          ),
        }),
        v.transform(withoutMissing),
        v.check((setup) => Object.keys(setup).length > 0),
      ),
    ),
    lastSeenAt: lenient(moment),
    version: lenient(version),
    power: lenient(powerForm),
    /** When the files of one that doesn't run are deleted. */
    deleteAfter: lenient(moment),
    /** Its owner may take it off the list. */
    removable: lenient(onlyTrue),
    operation: lenient(operationForm),
  }),
  v.check(({ managed, runsOn }) => managed || runsOn === 'server'),
  v.check(({ managed, status, origin }) => !managed || origin !== null || !['ready', 'offline'].includes(status)),
  v.transform(({ formerOrigins, setup, power, deleteAfter, removable, operation, ...entry }) => {
    const { status, managed, origin } = entry
    const dead = DEAD.includes(status)
    const inUse = status === 'ready' || status === 'setting_up'
    return withoutMissing({
      ...entry,
      formerOrigins: readFormerOrigins(formerOrigins, origin),
      setup: status === 'setting_up' ? setup : undefined,
      power: status === 'ready' ? power : undefined,
      deleteAfter: dead ? deleteAfter : undefined,
      removable: dead && ownCloud(entry) ? removable : undefined,
      operation: managed && inUse ? operation : undefined,
    })
  }),
)
/** A Cloud of the person's own or of their teams, or a server of theirs that has signed in. */
export type CloudListEntry = v.InferOutput<typeof entryForm>

const listForm = listOf(entryForm, MAX_CLOUDS)

/** In the service's order. Nothing for a service that sends no list, which isn't the same as an empty one. */
export function parseCloudList(input: unknown): CloudListEntry[] | undefined {
  const read = v.safeParse(listForm, input)
  if (!read.success) return undefined
  const entries = firstOfEach(read.output, ({ id }) => id)
  const mine = entries.find((entry) => entry.primary && ownCloud(entry))
  return entries.map((entry) => ({ ...entry, primary: entry === mine }))
}

/** Why no further organization can be added now. */
export const ORGANIZATION_BLOCKS = ['no_team_plan', 'limit', 'rate', 'off'] as const

const organizationsForm = v.pipe(
  v.object({
    planCloudId: cloudId,
    canAdd: v.boolean(),
    addBlocked: lenient(v.picklist(ORGANIZATION_BLOCKS)),
    count: whole(0, Number.MAX_SAFE_INTEGER),
    max: whole(1, Number.MAX_SAFE_INTEGER),
  }),
  v.transform(({ addBlocked, ...plan }) => withoutMissing({ ...plan, blocked: plan.canAdd ? undefined : addBlocked })),
)
/** The Team plan that this account pays for, and how many organizations it has. */
export type CloudOrganizations = v.InferOutput<typeof organizationsForm>
export const parseOrganizations = cleaner(organizationsForm)

const renewing = v.object({ primary: v.literal(true), renewal: v.looseObject({}) })
const renewalForm = v.pipe(
  v.object({
    id: cloudId,
    renewal: v.object({ trial: v.boolean(), endsAt: v.nullable(moment), keptDays: v.nullable(quantity(60)) }),
    renewsAt: v.fallback(v.nullable(moment), null),
    cancelAtPeriodEnd: v.fallback(v.boolean(), false),
    teamId: v.optional(v.unknown()),
    name: v.optional(v.unknown()),
  }),
  v.transform(({ id, renewal, renewsAt, cancelAtPeriodEnd, teamId: team, name }) => ({
    cloudId: id,
    renewal: withoutMissing({
      trial: renewal.trial,
      cancelled: cancelAtPeriodEnd,
      renewsAt,
      endsAt: renewal.endsAt,
      /** How long its files are kept once it stops. */
      keptDays: renewal.keptDays,
      /** A team's Cloud, which ends for everybody in it. */
      team: typeof team === 'string' ? cleanCloudListName(name) : undefined,
    }),
  })),
)
/** How the plan that this account pays for goes on. */
export type CloudRenewal = v.InferOutput<typeof renewalForm>['renewal']

/** Read from the list as it came: an entry that is no use otherwise can still carry the renewal. */
export function parseCloudRenewal(clouds: unknown) {
  const list = Array.isArray(clouds) ? clouds.slice(0, MAX_CLOUDS) : []
  return cleaner(renewalForm)(list.find((entry) => v.is(renewing, entry)))
}
