import * as v from 'valibot'
import type { CloudAccountClient } from '../../cloud/cloud-account/cloud-account.ts'
import { type CloudTarget, type OwnerSession, sessionWith } from '../../cloud/sessions/owner-session.ts'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { Fetch } from '../../ground/requests.ts'
import { createCarriers } from '../cloud-send/carriers/carriers.ts'
import { type CloudSend, createCloudSend } from '../cloud-send/cloud-send.ts'
import { itemKey } from '../cloud-send/kinds.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { sendAnew } from '../cloud-send/send-anew.ts'
import type { SendRecords } from '../cloud-send/send-records.ts'
import type { HomeHere } from '../one-home/needs.ts'
import { readCloudBots } from './cloud-bots.ts'
import { heldBot } from './held-bot.ts'
import type { MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'
import { hasLeftTeam, moveTeams } from './move-teams.ts'
import { refusal } from './refusal.ts'
import { copyAt, leavesBoth, type Sharing, sharedCopy } from './shared-bot.ts'

const NAME_MAX = 300
/** How a team's own server refuses to switch on a bot that it doesn't have. */
const NOT_THERE = [404, 409, 410]
const movedIn = cleaner(
  v.object({
    // Anything else would be told word for word by whoever can't send it.
    token: lenient(v.pipe(v.string(), v.regex(/^[\x21-\x7e]{1,4096}$/))),
    name: lenient(v.pipe(v.string(), v.maxLength(NAME_MAX))),
    done: lenient(v.literal(true)),
  }),
)
const config = cleaner(v.object({ profile: v.object({ name: v.string() }) }))

/** This computer, as far as it shares its bots with My Cloud. */
export interface SharedHere extends Sharing {
  readonly local: Pick<HomeHere, 'call' | 'frozen'>
  /** What a bot wrote here goes to My Cloud. */
  sendWritten(botId: string): Promise<void>
  /** A bot that this computer sent to My Cloud lives there no more. */
  leftMyCloud(botId: string): void
}

interface IntoTeamNeeds {
  readonly account: () => Pick<CloudAccountClient, 'state'> | undefined
  /** My Cloud, signed in as the person. */
  readonly source: () => Promise<OwnerSession>
  readonly teamCloud: (team: { readonly id: string; readonly origin: string }) => CloudTarget
  readonly sessionAt: (cloud: CloudTarget) => Promise<OwnerSession>
  readonly shared: () => Promise<SharedHere>
  /** My Cloud is gone, with whatever it held. */
  readonly isLost: () => boolean
  readonly records: SendRecords
  readonly fetch: Fetch
  readonly clock?: Clock
  readonly now?: () => number
}

/** A bot of My Cloud's and the team that it moves into, for one run. Each side is signed in when it is first asked. */
export function intoTeam(move: BotMove, needs: IntoTeamNeeds): MoveSides {
  const { account, source, isLost, records, fetch, clock, now } = needs
  const { bot, team } = move
  const scope = { bot: bot.id, label: move.label ?? 'you', name: move.name ?? bot.name }
  /** What this run looked up. */
  let about: { readonly threadId: string | null; readonly label: string } | undefined
  let arrival: ReturnType<typeof moveIn> | undefined
  let carrier: CloudSend | undefined

  const origin = () => moveTeams(account()?.state()).find(({ id }) => id === team.id)?.origin ?? team.origin ?? null
  /** Somebody there took it out again on its way. */
  const isRemoved = () => records.cloud(origin() ?? '').get('off', itemKey.bot(bot.id)) === 'removed'

  /** One that stands still is only what a move left behind. */
  async function copyHere() {
    const { local } = await needs.shared()
    return (await local.frozen()) ? undefined : local
  }

  const there = () => {
    arrival ??= moveIn()
    return arrival
  }

  async function moveIn() {
    const client = account()
    if (!client) throw new Error('Sign in to Zelk Cloud first.')
    const state = client.state()
    const listed = moveTeams(state).find(({ id }) => id === team.id)
    if (!listed)
      throw new Error(hasLeftTeam(state, team.id) ? left(team.name) : `${team.name} isn't ready to open yet.`)
    const { origin } = listed
    const member = await needs.sessionAt(needs.teamCloud({ id: team.id, origin }))
    const answer = await member.call('POST', '/api/team-move-in', {
      v: 1,
      bot: { id: bot.id, name: bot.name, ...(about?.threadId && { threadId: about.threadId }) },
      ...(about && { label: about.label }),
    })
    const { token, name, done } = (answer.ok && movedIn(answer.body)) || {}
    if (!done && !token) throw refusal(answer, `${team.name} did not take ${bot.name}.`)
    const signedIn = { fetch, background: false, ...(clock && { clock }) }
    return { done, name, session: done || !token ? undefined : sessionWith(token, origin, signedIn) }
  }

  /** A send of this one bot, from My Cloud in place of this computer. */
  function send(): CloudSend {
    carrier ??= createCloudSend({
      source: {
        ask: async (route, options) => (await source()).fetch(route, options),
        secret: () => Promise.reject(new Error('Nothing personal moves into a team.')),
      },
      cloud: {
        origin,
        asleep: () => false,
        read: () => Promise.reject(new Error('A move reads the team only over its own sign-in.')),
        async open() {
          const { session } = await there()
          if (!session) throw new Error(`${bot.name} is in ${team.name} already.`)
          return { ...session, close: async () => {} }
        },
      },
      records,
      carriers: createCarriers(),
      team: scope,
      ...(clock && { clock }),
      ...(now && { now }),
    })
    return carrier
  }

  const onMyCloud = heldBot(move, source)
  const unlessLost = (ask: () => Promise<unknown>) => async () => (isLost() ? undefined : ask())
  const held = leavesBoth(
    {
      here: sharedCopy(move, copyHere, needs.shared),
      onMyCloud: {
        ...onMyCloud,
        letGo: unlessLost(onMyCloud.letGo),
        // One that was put back to an earlier day holds it no more.
        leaveLine: unlessLost(async () => copyAt(await source(), move).leaveLine()),
      },
    },
    needs.shared,
  )

  return {
    ...held,

    async prepare() {
      const session = await source()
      const answer = await session.call('GET', '/api/bots?messages=0')
      if (!answer.ok) throw Object.assign(new Error('My Cloud did not answer.'), { status: answer.status })
      const known = readCloudBots(answer.body).find(({ id }) => id === bot.id)
      if (!known) throw final(`${bot.name} is no longer on My Cloud.`)
      const { movedTo, chiefOfStaff, threadId = null } = known
      if (movedTo && movedTo.team?.id !== team.id) {
        throw final(`${known.name} is moving to ${movedTo.team?.name ?? 'another place'}.`)
      }
      if (chiefOfStaff) throw final(`${known.name} is your Chief of Staff, which stays on My Cloud.`)

      const profile = await session.call('GET', '/api/config').catch(() => undefined)
      const email = account()?.state().account?.email
      const label = sentence(config(profile?.body)?.profile.name) ?? sentence(email?.split('@')[0]) ?? 'you'
      about = { threadId, label }
      scope.label = label
      return about
    },
    async begin() {
      const { done, name } = await there()
      if (done) return { done, ...(name !== undefined && { name }) }
      if (isRemoved()) sendAnew(records.cloud(origin() ?? ''))
      scope.name = name ?? bot.name
      return { name: scope.name }
    },
    async carry({ final }) {
      // It goes from My Cloud alone.
      await (await needs.shared()).sendWritten(bot.id)
      return send().send({ reason: 'move', final })
    },
    arrived: async () => (await send().check()).ok && !isRemoved(),
    async switchOn(on) {
      try {
        const { session } = await there()
        const answer = await session?.call('POST', `/api/team-move-in/${bot.id}/done`, { v: 1, on })
        if (!answer || answer.ok) return
        const restart = answer.own && NOT_THERE.includes(answer.status)
        throw Object.assign(refusal(answer, `${team.name} did not switch ${bot.name}'s routines on.`), { restart })
      } catch (error) {
        // Nobody can switch it on there any more, so it must go on where it is.
        if (!hasLeftTeam(account()?.state(), team.id)) throw error
        throw Object.assign(error as Error, { restart: true })
      }
    },
    async leaveLine() {
      // It would come back here when My Cloud ends.
      ;(await needs.shared()).leftMyCloud(bot.id)
      await held.leaveLine()
    },
    async close() {
      await arrival?.then(({ session }) => session?.close()).catch(() => {})
    },
  }
}

export const left = (team: string) => `You're no longer in ${team}.`
const final = (words: string) => Object.assign(new Error(words), { final: true })
