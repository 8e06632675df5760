import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { allDone, reasonOf } from '../../ground/steps.ts'
import { askSignedInBehind } from '../../places/places-together/ask-signed-in.ts'
import type { CloudNow } from '../../places/places-together/together-facts.ts'
import { isAble, whoAnswers } from '../../places/places-together/who-answers.ts'
import { type BrokeredLink, createBrokeredLinks } from './brokered-links.ts'
import type { LinkedServer } from './own-server-links.ts'
import { OUTDATED_MS, PAIR_ROUTE, REFUSED_MS, UNREACHED_MS } from './server-pairing.ts'
import { shortName } from './this-server.ts'

const DIAL_ROUTE = '/api/bot-link/dial'
/** A server asks My Cloud before it answers. */
const DIAL_MS = 45_000
const PAIR_MS = 30_000
/** By then My Cloud has ended a link that its server didn't use. */
const FORGET_MS = 30 * 24 * 60 * 60_000

/** Why a server doesn't link My Cloud, in words that Settings knows, with how long it is left alone then. */
const REASONS = {
  unreached: UNREACHED_MS,
  'server-outdated': OUTDATED_MS,
  'server-refused': REFUSED_MS,
  'cloud-unreached': UNREACHED_MS,
  'cloud-outdated': OUTDATED_MS,
  'cloud-refused': REFUSED_MS,
} as const
type Reason = keyof typeof REASONS
/** What My Cloud's answer to an invitation means. Any other is a refusal. */
const NOT_INVITED: Readonly<Record<number, Reason>> = {
  400: 'cloud-outdated',
  404: 'cloud-outdated',
  // The window signs in there once it shows its page.
  401: 'cloud-unreached',
}

/** My Cloud and the person's sign-in, as the links go by them. */
export interface CloudOfLinks extends CloudNow {
  /** They signed out. Not known yet is something else. */
  readonly signedOut: boolean
}

interface Standing {
  /** Whether servers should link My Cloud; undefined while that can't be said. */
  readonly on: boolean | undefined
  readonly cloud: CloudOfLinks
  readonly link: BrokeredLink
  readonly isGone: boolean
}
/** Why a link ends. A server that is merely out of reach keeps it: that is what the link is for. */
const ENDS: readonly { readonly why: string; readonly when: (standing: Standing) => boolean }[] = [
  { why: 'the switch or the flag is off', when: ({ on }) => on === false },
  { why: 'My Cloud is signed out', when: ({ on, cloud }) => on === true && cloud.signedOut },
  {
    why: 'My Cloud is another one now',
    when: ({ on, cloud, link }) => on === true && cloud.origin !== undefined && !isFor(link, cloud),
  },
  { why: 'that server is no longer linked here', when: ({ isGone }) => isGone },
]
const isFor = ({ cloud, account }: Partial<BrokeredLink>, mine: CloudNow) =>
  cloud === mine.origin && (account === undefined || mine.account === undefined || account === mine.account)

const yes = v.fallback(v.optional(v.boolean(), false), false)
const time = v.fallback(v.optional(v.pipe(v.number(), v.finite()), Number.POSITIVE_INFINITY), Number.POSITIVE_INFINITY)
/** What a server says of its own link. */
const dialled = v.object({
  ...{ on: yes, online: yes, asleep: yes, needsPairing: yes },
  origin: lenient(v.string()),
  account: lenient(v.string()),
  place: lenient(v.object({ id: v.string() })),
  /** How long ago My Cloud answered it last, and how long ago it stopped asking a sleeping one. */
  answeredMsAgo: time,
  parkedMsAgo: time,
})
type Dialled = v.InferOutput<typeof dialled>
const readDialled = cleaner(dialled)
const readInvited = cleaner(
  v.object({
    invite: v.string(),
    place: v.object({ id: v.string(), name: lenient(v.pipe(v.string(), v.nonEmpty())) }),
  }),
)

/** How a server's own link to My Cloud stands. */
export interface ServerCloudStatus extends Pick<Dialled, 'on' | 'online' | 'asleep' | 'needsPairing'> {
  /** The identity of the Cloud that it links. */
  readonly cloud?: string | undefined
  /** Why the last try didn't link it. */
  readonly why?: string | undefined
}
const NO_LINK = { on: false, online: false, asleep: false, needsPairing: false } as const

/**
 * Has each server of the person's own link My Cloud by itself, so that their bots hand each other work while this computer
 * is off. The app only carries My Cloud's invitation to the server: no sign-in of the person's gets there.
 */
export function createServerCloudLinks({
  file,
  cloud,
  cloudName,
  awake,
  isDropped,
  mayLinkCloud,
  fetch,
  cookieFetch,
  clock,
  log,
}: {
  file: JsonFile
  cloud: () => CloudOfLinks
  cloudName: () => string
  /** When the hosted service said, just now and later than this, that My Cloud is awake. Nothing when it didn't. */
  awake: (after?: number) => Promise<number | undefined>
  /** Whether the person turned a server off, or forgot it. */
  isDropped: (environmentId: string) => boolean
  /** Whether whoever is signed in lets that server's bots work with theirs. */
  mayLinkCloud: (server: LinkedServer) => boolean
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  /** Tells the time of day. */
  clock: Clock
  log: Log
}) {
  const brokered = createBrokeredLinks({ file, log })
  const statuses = new Map<string, ServerCloudStatus>()
  const retryAt = new Map<string, number>()
  /** The Cloud that those servers were to link. */
  let tried: string | undefined

  /** Why nothing of the person's may go to a server now, if so. Asks without any sign-in. */
  async function unproven({ origin, environmentId }: LinkedServer): Promise<Reason | undefined> {
    const server = await whoAnswers(origin, { fetch, clock })
    if (server?.environmentId !== environmentId) return 'unreached'
    return isAble(server, 'botLinkDial') ? undefined : 'server-outdated'
  }

  /** Asks a server about its link, or changes that. */
  async function dial({ origin, up }: LinkedServer, json?: object) {
    if (!up()) return { status: 0 }
    const sending = { fetch: cookieFetch, clock, wholeMs: DIAL_MS, ...(json && { method: 'PUT', json }) }
    const answer = await askSignedInBehind(origin, DIAL_ROUTE, sending)
    if (answer.outcome === 'nothing') return { status: 0 }
    return { status: answer.status, link: answer.outcome === 'answer' ? readDialled(answer.json) : undefined }
  }

  async function forgetAtCloud(origin: string, id: string): Promise<boolean> {
    const route = `${PAIR_ROUTE}?computer=${encodeURIComponent(id)}`
    const answer = await askSignedInBehind(origin, route, { fetch: cookieFetch, clock, method: 'DELETE' })
    return answer.outcome !== 'nothing' && answer.ok
  }

  /** Tells both sides, each once it can hear. What is left to tell stays written down. */
  async function end(id: string, why: string, server: LinkedServer | undefined) {
    const change = (fields: Partial<BrokeredLink>) => {
      const link = brokered.get(id)
      if (link) brokered.put(id, { ...link, ...fields })
    }
    const link = brokered.get(id)
    if (!link) return
    // However long it was in use before: until My Cloud hears of its end, that server is let in.
    const endedAt = link.ending ? link.at : clock.now()
    if (!link.ending) {
      log(`bot link: a server's link to My Cloud ends (${why})`)
      change({ ending: true, at: endedAt })
    }
    if (server && !link.serverTold && !(await unproven(server))) {
      const { status } = await dial(server, { on: false })
      if (status === 200) change({ serverTold: true })
    }
    const mine = cloud()
    const canHear = isFor(link, mine) && !mine.signedOut && !mine.asleep && (await awake()) !== undefined
    const isOver = (canHear && (await forgetAtCloud(link.cloud, id))) || clock.now() - endedAt > FORGET_MS
    if (isOver) brokered.remove(id)
  }

  function notLinked(id: string, why: string, waitMs: number) {
    retryAt.set(id, clock.now() + waitMs)
    statuses.set(id, { ...NO_LINK, ...statuses.get(id), why })
  }

  /** Brings one server's link in line. Each answer decides whether the next question is asked. */
  async function lookAt(server: LinkedServer, look: Look) {
    const { environmentId: id } = server
    const mine = cloud()
    if (mine.origin === undefined || clock.now() < (retryAt.get(id) ?? 0)) return
    const problem = await unproven(server)
    if (problem) return notLinked(id, problem, REASONS[problem])
    const { link } = await dial(server)
    if (!link) return notLinked(id, 'unreached', REASONS.unreached)

    const { on, online, asleep, needsPairing } = link
    const isTheirs = on && isFor({ cloud: link.origin ?? '', account: link.account }, mine)
    const isLinked = isTheirs && !needsPairing
    const said = isTheirs ? { on, online, asleep, needsPairing, cloud: link.place?.id } : NO_LINK
    statuses.set(id, { ...said, why: isLinked ? undefined : statuses.get(id)?.why })
    if (on && !isTheirs) return void (await dial(server, { on: false }))
    if (isLinked) {
      // Somebody else may have made it, or made it again. It ends like any other.
      const written = brokered.get(id)
      if (!written || written.ending) brokered.put(id, linkNow(mine.origin, mine.account))
      return passSleepOn(server, link, mine.origin, look)
    }

    if (!mayLinkCloud(server) || mine.asleep || (await awake()) === undefined) return
    const outcome = await pair(server, mine.origin, look).catch(reasonOf)
    if (outcome === 'later') return
    if (outcome !== 'linked') {
      notLinked(id, outcome, outcome in REASONS ? REASONS[outcome as Reason] : UNREACHED_MS)
      log(`bot link: a server of your own does not link My Cloud (${outcome})`)
      return
    }
    retryAt.delete(id)
    statuses.set(id, { ...NO_LINK, ...statuses.get(id), why: undefined })
  }

  const linkNow = (origin: string, account: string | undefined): BrokeredLink => ({
    cloud: origin,
    ...(account !== undefined && { account }),
    at: clock.now(),
  })

  async function pair(server: LinkedServer, origin: string, { isOn }: Look): Promise<'linked' | 'later' | Reason> {
    const { environmentId: id } = server
    const name = shortName(server.name || 'Server')
    const problem = await unproven(server)
    if (problem) return problem

    /** A Cloud that has just fallen asleep refuses nothing. */
    const unlessAsleep = (reason: Reason) => (cloud().asleep ? 'later' : reason)
    const there = await whoAnswers(origin, { fetch, clock })
    if (!there) return unlessAsleep('cloud-unreached')
    if (!isAble(there, 'botLinkInvite')) return 'cloud-outdated'
    const json = { computer: { id, name }, name: shortName(cloudName()), kind: 'server', invite: true }
    const sending = { fetch: cookieFetch, clock, method: 'POST', json, wholeMs: PAIR_MS }
    const answer = await askSignedInBehind(origin, PAIR_ROUTE, sending)
    if (answer.outcome === 'nothing') return unlessAsleep('cloud-unreached')
    const invited = answer.outcome === 'answer' && answer.ok ? readInvited(answer.json) : undefined
    if (!invited) return unlessAsleep(NOT_INVITED[answer.status] ?? 'cloud-refused')
    const { invite, place } = invited
    if (place.id !== there.environmentId) return 'cloud-refused'

    // The person may have turned the switch meanwhile. An invitation that nobody uses ends by itself.
    const { account, ...mine } = cloud()
    if (isOn() !== true || mine.origin !== origin || mine.signedOut) return 'later'
    // Written down first: whatever happens next, My Cloud can be told to forget it.
    brokered.put(id, linkNow(origin, account))
    const { status, link } = await dial(server, {
      ...{ on: true, origin, invite, name, ...(account !== undefined && { account }) },
      cloud: { id: place.id, name: shortName(place.name ?? cloudName()) },
    })
    if (status === 200 && link?.on && link.origin === origin) return 'linked'
    if (await forgetAtCloud(origin, id)) brokered.remove(id)
    if (status === 0) return 'unreached'
    return status === 404 ? 'server-outdated' : 'server-refused'
  }

  /** The server hears whether My Cloud sleeps. Two computers' clocks differ, so times travel as how long ago. */
  async function passSleepOn(server: LinkedServer, link: Dialled, origin: string, { heardAt }: Look) {
    const { asleep } = cloud()
    if (asleep === link.asleep) return
    const answeredAt = clock.now() - link.answeredMsAgo
    const at = asleep ? heardAt : await awake(clock.now() - link.parkedMsAgo)
    // My Cloud's own last answer to the server is newer than the service's word.
    if (at === undefined || (asleep && answeredAt >= at)) return
    const heardMsAgo = Math.max(0, clock.now() - at)
    await dial(server, { cloud: asleep ? 'asleep' : 'awake', origin, heardMsAgo })
  }

  return {
    /** Settles once every server was looked at that is ready. No request's failure gets out. */
    async reconcile(look: Look) {
      const { isOn, servers, linkedBefore, unlinked, justOn } = look
      const on = isOn()
      const mine = cloud()
      if (justOn || (mine.origin !== undefined && mine.origin !== tried)) retryAt.clear()
      tried = mine.origin ?? tried
      const ready = new Map(servers.map((server) => [server.environmentId, server]))
      for (const id of statuses.keys()) if (on === false || mine.signedOut || !ready.has(id)) statuses.delete(id)

      const isLeaving = (id: string) => isDropped(id) || unlinked.includes(id)
      const reachable = new Map([...linkedBefore, ...servers].map((server) => [server.environmentId, server]))
      await allDone(
        brokered.all().map(([id, link]) => {
          // An end that was under way is called off for a server that is linked anew.
          const isGone = isLeaving(id) || (link.ending === true && !ready.has(id))
          const reason = ENDS.find(({ when }) => when({ on, cloud: mine, link, isGone }))
          return reason && end(id, reason.why, reachable.get(id))
        }),
      )
      const staying = on && !mine.signedOut ? servers.filter(({ environmentId }) => !isLeaving(environmentId)) : []
      await allDone(staying.map((server) => lookAt(server, look)))
    },
    /** Nothing for a server that was never looked at. */
    status: (environmentId: string): ServerCloudStatus | undefined => statuses.get(environmentId),
    /** Changes with any status. */
    said: () => JSON.stringify([...statuses]),
    /** Whether any link was made that isn't over for everybody. */
    any: () => brokered.all().length > 0,
  }
}

interface Look {
  /** Whether servers should link My Cloud; undefined while that can't be said. */
  readonly isOn: () => boolean | undefined
  /** Those whose link with this computer works now. */
  readonly servers: readonly LinkedServer[]
  /** Those for which it did before: a server that was just unlinked can still hear of its end. */
  readonly linkedBefore: readonly LinkedServer[]
  /** The identities of those. */
  readonly unlinked: readonly string[]
  /** When the app first heard that My Cloud sleeps, while it does. */
  readonly heardAt: number | undefined
  /** The person has just turned the switch on. */
  readonly justOn: boolean
}
