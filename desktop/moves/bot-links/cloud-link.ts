import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import { askSignedInBehind } from '../../places/places-together/ask-signed-in.ts'
import type { CloudWord } from './cloud-word.ts'
import type { CloudOfLinks } from './server-cloud-links.ts'
import { OUTDATED_MS, PAIR_ROUTE, REFUSED_MS, UNREACHED_MS } from './server-pairing.ts'
import { type LinkState, shortName, type ThisServer } from './this-server.ts'

const PAIR_MS = 30_000
/** What some answers mean. Any other that isn't a link is a refusal. */
const REFUSALS: Readonly<Record<number, string>> = { 401: 'cloud-signed-out', 404: 'cloud-outdated' }
/** How long My Cloud is left alone then, if not for as long as after a refusal. */
const WAITS: Readonly<Record<string, number>> = {
  // The window signs in there once it shows its page.
  'cloud-signed-out': UNREACHED_MS,
  'cloud-outdated': OUTDATED_MS,
}

const readPaired = cleaner(v.object({ token: v.string(), place: v.optional(v.unknown()) }))

/** What one look at all links goes by. */
export interface Look {
  readonly state: LinkState
  /** This computer's server, which said so. */
  readonly here: ThisServer
  readonly cloud: CloudOfLinks
  readonly off: boolean
  /** The person has just turned the switch on. */
  readonly justOn: boolean
  readonly asleepSince: number | undefined
}

/** Whether a link was made for another account than the one that is signed in. */
export const isOtherAccount = ({ account }: Pick<LinkState, 'account'>, mine: Pick<CloudOfLinks, 'account'>) =>
  account !== undefined && mine.account !== undefined && account !== mine.account

/** Keeps this computer's server linked with My Cloud, for one account and at one address. */
export function createCloudLink({
  cloud,
  cloudName,
  wanted,
  switchedOff,
  awakeNow,
  cookieFetch,
  noted,
  clock,
  log,
}: {
  cloud: () => CloudOfLinks
  cloudName: () => string
  /** The switch is on, and both places are there. */
  wanted: () => boolean
  switchedOff: () => boolean
  awakeNow: CloudWord['awakeNow']
  /** With the window's sign-in there. */
  cookieFetch: Fetch
  /** Hears what this computer's server says of its links after a change. */
  noted: (state: LinkState) => void
  clock: Clock
  log: Log
}) {
  let retryAt = Number.NEGATIVE_INFINITY
  /** Whose Cloud that is about. */
  let tried: string | undefined
  const isDue = () => clock.now() >= retryAt

  /** Ends the link's sign-in at My Cloud. It is told only what concerns this computer. */
  const forget = (origin: string, id: string) =>
    askSignedInBehind(origin, `${PAIR_ROUTE}?computer=${encodeURIComponent(id)}`, {
      ...{ fetch: cookieFetch, clock, method: 'DELETE' },
    })

  async function pair(here: ThisServer): Promise<'linked' | 'later' | string> {
    const { origin, account } = cloud()
    if (origin === undefined) return 'no-cloud'
    const computer = await here.identity()
    if (!computer) return 'no-server'
    const answer = await askSignedInBehind(origin, PAIR_ROUTE, {
      ...{ fetch: cookieFetch, clock, method: 'POST', wholeMs: PAIR_MS },
      json: { computer, name: shortName(cloudName()) },
    })
    if (answer.outcome === 'nothing') return reasonOf(answer.error)
    const paired = answer.outcome === 'answer' && answer.ok ? readPaired(answer.json) : undefined
    if (!paired) {
      // It is just falling asleep, and refuses nothing.
      if (cloud().asleep) return 'later'
      return REFUSALS[answer.status] ?? 'cloud-refused'
    }

    const now = cloud()
    if (switchedOff() || now.signedOut || now.origin !== origin || now.account !== account) {
      if (now.origin === origin && now.account === account) await forget(origin, computer.id)
      return 'later'
    }
    const { token, place } = paired
    try {
      const link = { on: true, origin, token, name: computer.name, cloud: place, account } as const
      const state = await here.change(link)
      noted(state)
      if (!state.on) throw new Error('it keeps no link')
      return 'linked'
    } catch (error) {
      // Nobody holds the sign-in that was just made.
      await forget(origin, computer.id)
      if (here.isOver()) return 'later'
      log(`bot link: this computer's server did not take the link (${reasonOf(error)})`)
      return 'no-server'
    }
  }

  async function tryToPair(here: ThisServer) {
    const outcome = await pair(here).catch(reasonOf)
    if (outcome === 'later') return
    retryAt = Number.NEGATIVE_INFINITY
    if (outcome === 'linked') return
    retryAt = clock.now() + (WAITS[outcome] ?? REFUSED_MS)
    log(`bot link: not linked to My Cloud (${outcome})`)
  }

  /** Without a link: an end that My Cloud has yet to hear of, and a new link. */
  async function begin({ state, here, cloud: mine, off, justOn }: Look) {
    const { origin, asleep, signedOut } = mine
    if (origin !== undefined && !asleep && state.ended.includes(origin)) {
      const heardAt = await awakeNow()
      if (heardAt !== undefined) await here.change({ cloud: 'awake', origin, heardAt }).catch(() => {})
    }
    const mayPair = wanted() && !signedOut && (justOn || !asleep)
    if (!mayPair) return off && state.ended.length === 0
    if (justOn || (isDue() && (await awakeNow()) !== undefined)) await tryToPair(here)
    return false
  }

  async function end({ state, here, cloud: mine, off }: Look) {
    retryAt = Number.NEGATIVE_INFINITY
    noted(await here.change(off ? { on: false } : { on: false, peer: 'cloud' }))
    const { origin, asleep, signedOut } = mine
    // To any other Cloud or account, this computer's server tells it by itself.
    const canTell = origin === state.origin && !asleep && !signedOut && !isOtherAccount(state, mine)
    const computer = canTell ? await here.identity() : undefined
    if (origin !== undefined && computer) await forget(origin, computer.id)
  }

  /** This computer's server hears of My Cloud's sleep, for as long as it holds something else. */
  async function passSleepOn({ state, here, cloud: { origin = '', asleep }, asleepSince }: Look) {
    if (asleep === state.asleep) return
    const heardAt = asleep ? asleepSince : await awakeNow(state.parkedAt)
    // Work that My Cloud answered since is the newer word.
    if (heardAt === undefined || (asleep && state.answeredAt >= heardAt)) return
    await here.change({ cloud: asleep ? 'asleep' : 'awake', origin, heardAt })
  }

  return {
    /** Answers whether nothing is left to look for. */
    async reconcile(look: Look): Promise<boolean> {
      const { state, here, cloud: mine, off } = look
      if (mine.origin !== undefined && mine.origin !== tried) retryAt = Number.NEGATIVE_INFINITY
      tried = mine.origin ?? tried
      if (state.on && state.role !== 'dialer') return false
      if (!state.on || state.origin === undefined) return begin(look)
      const isOtherCloud = mine.origin !== undefined && mine.origin !== state.origin
      if (off || mine.signedOut || isOtherCloud || isOtherAccount(state, mine)) await end(look)
      // Its address can be out of sight for a while.
      else if (mine.origin === undefined) return false
      else if (!state.needsPairing) await passSleepOn(look)
      else if (!mine.asleep && isDue() && (await awakeNow()) !== undefined) await tryToPair(here)
      return false
    },
    /** Another server runs on this computer. */
    startOver() {
      retryAt = Number.NEGATIVE_INFINITY
    },
  }
}
