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
  }
  return { parts: withoutMissing(parts), renewingCloud: renewing?.cloudId }
}

const addOffer = (sent: Record<string, unknown>): SessionParts['addCloud'] =>
  sent.canAdd === false ? { canAdd: false, blocked: v.parse(addBlocked, sent.addBlocked) ?? 'cap' } : { canAdd: true }
