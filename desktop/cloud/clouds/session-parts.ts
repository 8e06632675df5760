import * as v from 'valibot'
import { lenient, withoutMissing } from '../../ground/forms.ts'
import { ADD_BLOCKS, type SessionParts } from './account-state.ts'
import { parseCloudCredit, parseCloudPurchase, parseCloudRoom, parseCloudTrial, parseCloudUsage } from './billing.ts'
import { parseCloudList, parseCloudRenewal, parseOrganizations, releaseVersion } from './cloud-list.ts'
import { parseCloudLanding, parseCloudSummary, parseCloudTeams } from './machine.ts'
import { parseCloudOffer } from './offer.ts'

const record = v.fallback(v.record(v.string(), v.unknown()), {})
const addBlocked = lenient(v.picklist(ADD_BLOCKS))

/** Reads every part of a session's answer by itself: one that is malformed is missing, and the others stand. */
export function readSessionParts(
  answer: unknown,
  { active }: { active: boolean },
): { readonly parts: SessionParts; readonly renewingCloud: string | undefined } {
  const sent = v.parse(record, answer)
  const cloud = v.parse(record, sent.cloud)
  const teams = parseCloudTeams(sent.teams)
  const usage = active ? parseCloudUsage(cloud.usage) : undefined
  const renewing = parseCloudRenewal(sent.clouds)
  const clouds = parseCloudList(sent.clouds)
  const parts = {
    machine: parseCloudSummary(sent.cloud),
    teams: teams.length > 0 ? teams : undefined,
    landing: parseCloudLanding(sent.landing, teams),
    purchase: parseCloudPurchase(cloud.purchase),
    trial: parseCloudTrial(cloud.trial),
    credit: parseCloudCredit(cloud.credit),
    offer: parseCloudOffer(sent.offer),
    usage,
    room: usage && parseCloudRoom(cloud.room),
    renewal: renewing?.renewal,
    clouds,
    // Services that send no list know nothing of these either.
    addCloud: clouds && addOffer(sent),
    organizations: clouds && parseOrganizations(sent.organizations),
    latestVersion: clouds && releaseVersion(sent.latestVersion),
    unread: unreadIds(sent, { clouds, teams }),
  }
  return { parts: withoutMissing(parts), renewingCloud: renewing?.cloudId }
}

const addOffer = (sent: Record<string, unknown>): SessionParts['addCloud'] =>
  sent.canAdd === false ? { canAdd: false, blocked: v.parse(addBlocked, sent.addBlocked) ?? 'cap' } : { canAdd: true }

/** Whatever is listed and wasn't read: in words newer than this app, or behind the last that is looked at. */
function unreadIds(
  sent: Record<string, unknown>,
  read: { clouds: readonly { id: string }[] | undefined; teams: readonly { id: string; machine: unknown }[] },
): string[] | undefined {
  const clouds = idsIn(sent.clouds).filter((id) => !read.clouds?.some((cloud) => cloud.id === id))
  const teams = idsIn(sent.teams, ({ machine }) => Boolean(machine)).filter(
    (id) => !read.teams.some((team) => team.id === id && team.machine),
  )
  const unread = [...new Set([...clouds, ...teams])]
  return unread.length > 0 ? unread : undefined
}

const idsIn = (list: unknown, wanted: (entry: { machine?: unknown }) => boolean = () => true): string[] =>
  (Array.isArray(list) ? list : []).flatMap((entry) => {
    const { id } = Object(entry)
    return typeof id === 'string' && wanted(entry) ? [id] : []
  })
